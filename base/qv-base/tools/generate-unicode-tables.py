#!/usr/bin/env python3
"""Prints unicode_tables.cpp: how letters change their case, from the Unicode data that Python carries.

    tools/generate-unicode-tables.py > unicode_tables.cpp
"""
import sys
import textwrap
import unicodedata


def mapping(change):
    """The compact form of a case change: (first, last, step, distance) ranges, and characters that become several."""
    ranges, expansions = [], []
    for code in range(sys.maxunicode + 1):
        changed = change(chr(code))
        if len(changed) > 1:
            expansions.append((code, [ord(part) for part in changed]))
            continue
        distance = ord(changed) - code
        if distance == 0:
            continue
        if ranges:
            first, last, step, previous_distance = ranges[-1]
            gap = code - last
            # Where capitals and small letters alternate, every second character changes.
            if distance == previous_distance and (gap == step or (first == last and gap == 2)):
                ranges[-1] = (first, code, gap, distance)
                continue
        ranges.append((code, code, 1, distance))
    return ranges, expansions


def table(kind, name, entries):
    rows = textwrap.fill(", ".join(entries), 116, break_long_words=False, break_on_hyphens=False)
    return f"constexpr {kind} {name}[] = {{\n{textwrap.indent(rows, '    ')}\n}};\n"


def joined(*values):
    return "{" + ",".join(values) + "}"  # without blanks, so that no entry is broken over two lines


print(f"// Written by tools/generate-unicode-tables.py from Unicode {unicodedata.unidata_version}.")
print('#include "qv-base/unicode_tables.hpp"\n')
print("namespace qv_base::unicode_tables {\nnamespace {\n\n// clang-format off")
for name, change in (("upper", str.upper), ("lower", str.lower)):
    ranges, expansions = mapping(change)
    print(table("CaseRange", f"{name}_ranges",
                [joined(hex(first), hex(last), str(step), str(distance)) for first, last, step, distance in ranges]))
    print(table("CaseExpansion", f"{name}_expansions",
                [joined(hex(code), joined(*map(hex, parts))) for code, parts in expansions]))
print("// clang-format on\n\n}  // namespace\n")
print("const CaseMapping upper = {upper_ranges, upper_expansions};")
print("const CaseMapping lower = {lower_ranges, lower_expansions};")
print("\n}  // namespace qv_base::unicode_tables")

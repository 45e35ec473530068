@echo off
rem Starts the game as people play it: with smoke, sparks and fire. When it fails, the window stays, and says why.
set QV_FX=1
"%~dp0Quorzen.exe" %*
if not %errorlevel% == 0 pause

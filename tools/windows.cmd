@echo off
rem Starts the game as people play it: with smoke, sparks and fire. When it fails, the window stays, and says why.
setlocal
set QV_FX=1
if not exist "%windir%\System32\vcruntime140_1.dll" echo First install Microsoft's "Visual C++ Redistributable" for x64.
rem The demo game has settings and progress of its own: its career is not that of your game.
set "own_game=%QV_GAME_DIR%"
:next_option
if "%~1" == "--game-dir" set own_game=yes
shift /1
if not "%~1" == "" goto next_option
if not defined own_game if not defined QV_CONFIG set "QV_CONFIG=%APPDATA%\quorzen-port\demo\quorzen-port.ini"
"%~dp0Quorzen.exe" %*
if not %errorlevel% == 0 pause

#!/bin/sh
# Starts the application, which is the command that follows, and its browser beside it: the browser takes longest, and
# the application alone would need a moment before it could start one. How to start it was noted the last time by
# headStart.ts, which also takes over the pipes. Without a note the application does it all by itself.

profile=${XDG_CONFIG_HOME:-$HOME/.config}/zembrix/browser
pipes=$profile/headStart

# The pipes are there as long as their browser is. One that was killed has left its profile locked, and a start from there
# needs care.
if [ -f "$pipes/command" ] && [ ! -L "$profile/SingletonLock" ] &&
  mkfifo -m 600 "$pipes/to" "$pipes/from" "$pipes/errors" 2>/dev/null; then
  (
    # The browser hears these by itself; what it leaves behind is still tidied up.
    trap : HUP TERM
    {
      while IFS= read -r line && [ "$line" ]; do export "$line"; done
      set --
      while IFS= read -r line; do set -- "$@" "$line"; done
    } <"$pipes/command"
    # A browser that hangs can only be ended by its number. A full disk doesn't take it, and keeps nobody from starting.
    sh -c 'echo $$ >"$0" || rm "$0"; exec "$@"' "$pipes/process" "$@"
    code=$?
    rm -f "$pipes/to" "$pipes/from" "$pipes/errors" "$pipes/process"
    echo "ended with $code" >&2
  ) </dev/null >/dev/null 3<"$pipes/to" 4>"$pipes/from" 2>"$pipes/errors" &
  export ZMBX_HEAD_START=1
  exec "$@" 5>"$pipes/to" 6<"$pipes/from" 7<"$pipes/errors"
fi
exec "$@"

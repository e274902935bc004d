#!/bin/sh
# Starts the program at login: startAtLogin.sh NODE
# If an update has removed this Node, the newest one beside it is used, or else the one on the search path.
node=$1
if [ ! -x "$node" ]; then
  versions=$node
  while [ ! -d "$versions" ]; do versions=$(dirname "$versions"); done
  inside=${node#"$versions"/*/}
  node=node
  for other in "$versions"/*/"$inside"; do [ -x "$other" ] && node=$other; done
fi
exec "$node" "$(dirname "$0")/start.js" --minimised

#!/bin/sh
# The state of the services that the versions of a product share, on the host:
#
#   sh stack.sh STACK start DEPLOYMENT SINCE VERSION LIVE   lays out what VERSION needs, for Compose to start
#   sh stack.sh STACK keep DEPLOYMENT                       it has passed: answers the containers that nobody needs any more
#   sh stack.sh STACK restore DEPLOYMENT ENDING             it has failed: lays out what ran before, for Compose to start
#   sh stack.sh STACK restored DEPLOYMENT                   answers the services that run as before
#
# SINCE is when the deployment was made, in digits, and LIVE the version that visitors see. In ~/.plovin/STACK lie:
#
#   stack/ before/                            what runs, and what ran before the deployment
#     stack.json, defaults.env, variables.env   what Compose reads
#     again.json                                the same, for going back to them
#     files                                     of the repository that they read, each with its digest before it
#     repo/                                     these files, as they were committed
#     services, volumes                         their names, and what they may write to
#     lasting                                   the services that ran when the version had passed
#   shared/repo/ shared/data/                 what the services see of the files, and what they keep
#   versions/VERSION/stack/                   what a version needs, as it was sent
#   deploying                                 the deployment that has changed them, until it has passed or failed

stack=$1 command=$2 deployment=$3

umask 022
cd "$HOME/.plovin/$stack" 2>/dev/null || exit 0
# Two people may deploy at once.
exec 9>lock
if command -v flock >/dev/null; then flock 9; fi

paths() { cut -d ' ' -f 2-; }
without() { awk 'FILENAME == ARGV[1] { known[$0]; next } !($0 in known)' "$@"; }
is_ours() { cmp -s "stack/repo/$1" "shared/repo/$1" || cmp -s "last/repo/$1" "shared/repo/$1"; }

# Puts FOLDER in the place of what is there. A file that isn't as it was committed is left alone: a container has written into
# it, and that is data by now. So is what a folder has when git begins or ceases to keep something of it.
lay_out() {
  # One that was killed has changed some of the files.
  [ ! -d next ] || { rm -rf last && mv next last; }
  mkdir -p shared/repo stack last && touch stack/files last/files "$1/files" "$1/volumes" && cp -RP "$1" next || return 1
  paths <next/files >names
  cat stack/files last/files | paths | without names - | while IFS= read -r file; do
    if is_ours "$file"; then rm -f "shared/repo/$file"; fi
  done
  while IFS= read -r place; do
    case "$place" in
      "$PWD"/shared/data/*) other="$PWD/shared/repo/${place#"$PWD"/shared/data/}" ;;
      "$PWD"/shared/repo/*) other="$PWD/shared/data/${place#"$PWD"/shared/repo/}" ;;
      *) continue ;;
    esac
    [ -e "$place" ] || [ ! -e "$other" ] || { mkdir -p "$(dirname "$place")" && ln -s "$other" "$place"; }
  done <next/volumes
  if [ -s last/files ]; then cat next/files; else without stack/files next/files; fi | paths | while IFS= read -r file; do
    folder=$(dirname "shared/repo/$file")
    mkdir -p "$folder" 2>/dev/null
    # A container has made it its own.
    [ -w "$folder" ] || continue
    if cmp -s "next/repo/$file" "shared/repo/$file"; then continue; fi
    if [ -f "shared/repo/$file" ] && ! is_ours "$file"; then
      echo "$file was written to on the host: it stays."
      continue
    fi
    rm -f "shared/repo/$file" 2>/dev/null || rmdir "shared/repo/$file"
    cp -P "next/repo/$file" "shared/repo/$file" || exit 1
  done || return 1
  rm -rf names last stack && mv next stack
}

# Those that run, each with its container's id before it.
services() {
  docker ps "$@" --filter label=com.docker.compose.project="$stack" \
    --format '{{.ID}} {{.Label "com.docker.compose.service"}}'
}

# Where nobody has written down whether a service is to be restarted, one that stays is, with its host too.
outlive_host() {
  services --filter label=plovin.restart | while read -r id service; do
    grep -qxFe "$service" stack/lasting && docker update --restart unless-stopped "$id" >/dev/null
  done
}

by='' since=0 version=''
[ ! -e deploying ] || read -r by since version <deploying

case "$command" in
  start)
    needed=versions/$5/stack
    [ -e "$needed/files" ] || exit 0
    if [ "$by" != "$deployment" ] && { [ -z "$by" ] || [ "$version" = "$6" ]; }; then
      # What runs has passed.
      rm -rf before && mkdir before && { [ ! -d stack ] || cp -RP stack/. before; } || exit 1
    elif [ "$since" -gt "$4" ]; then
      echo '#overtaken'
      exit 1
    fi
    echo "$deployment $4 $5" >deploying && lay_out "$needed" || exit 1
    [ -e stack/stack.json ] || exit 0
    # Two services of different names must not write the same data.
    while IFS= read -r volume; do services --filter volume="$volume"; done <stack/volumes |
      sort -u | while read -r id service; do
        grep -qxFe "$service" stack/services || docker stop "$id" >/dev/null
      done
    ;;
  keep)
    [ "$by" = "$deployment" ] || exit 0
    services | cut -d ' ' -f 2- | sort -u >stack/lasting
    outlive_host
    rm -rf before deploying
    services -a | while read -r id service; do
      grep -qxFe "$service" stack/services || {
        docker inspect --format '{{slice .Name 1}}' "$id"
        docker rm -f "$id" >/dev/null
      }
    done
    ;;
  restore)
    [ "$by" = "$deployment" ] && [ -e before/stack.json ] || exit 0
    lay_out before || exit 1
    # The name may belong to a later build by now.
    docker compose -p "$stack" --env-file stack/defaults.env --env-file stack/variables.env -f stack/stack.json \
      config --images | while read -r image; do docker tag "$image$4" "$image" 2>/dev/null; done
    ;;
  restored)
    [ "$by" = "$deployment" ] && [ -e before/stack.json ] || exit 0
    outlive_host
    services | cut -d ' ' -f 2- | sort
    rm -rf before deploying
    ;;
esac

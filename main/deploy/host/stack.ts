// The services that the versions of a product share, databases above all. What they run with lies in one folder on the
// host. What they ran with before a deployment lies beside it until that has passed, for a failure to go back to.
//
//   stack.json, defaults.env, variables.env   what Compose reads
//   again.json                                the same, for going back to them
//   files                                     of the repository that they read, each with its digest before it
//   repo/                                     these files, as they were committed
//   services, volumes                         their names, and what they may write to
//   lasting                                   the services that ran when the version had passed

import { shellQuoted } from '../../core/process'
import { DIGEST_LENGTH } from '../compose/digests'
import { NO_POLICY } from '../compose/for-host'
import type { ComposePlan, StepContext } from '../steps/records'
import { OVERTAKEN, up } from './compose-up'
import { onHost } from './on-host'
import { PASSED } from './passed'

const UP_MS = 15 * 60_000

const OF_STACK = '--filter label=com.docker.compose.project="$stack"'
const path = `cut -c${DIGEST_LENGTH + 2}-`

/**
 * `lay_out FOLDER` puts it in the place of what is there. A file that isn't as it was committed is left alone: a container
 * has written into it, and that is data by now. So is what a folder has when git begins or ceases to keep something of it.
 */
const script = (stack: string): string => `umask 022
stack=${shellQuoted(stack)}
cd "$HOME/.plovin/$stack" 2>/dev/null || exit 0
# Two people may deploy at once.
exec 9>lock
if command -v flock >/dev/null; then flock 9; fi
without() { awk 'FILENAME == ARGV[1] { known[$0]; next } !($0 in known)' "$@"; }
is_ours() { cmp -s "stack/repo/$1" "shared/repo/$1" || cmp -s "last/repo/$1" "shared/repo/$1"; }
lay_out() {
  # One that was killed has changed some of the files.
  [ ! -d next ] || { rm -rf last && mv next last; }
  mkdir -p shared/repo stack last && touch stack/files last/files "$1/files" "$1/volumes" && cp -RP "$1" next || return 1
  ${path} next/files >names
  cat stack/files last/files | ${path} | without names - | while IFS= read -r file; do
    if is_ours "$file"; then rm -f "shared/repo/$file"; fi
  done
  while IFS= read -r place; do
    case "$place" in
      "$PWD"/shared/data/*) other="$PWD/shared/repo/\${place#"$PWD"/shared/data/}" ;;
      "$PWD"/shared/repo/*) other="$PWD/shared/data/\${place#"$PWD"/shared/repo/}" ;;
      *) continue ;;
    esac
    [ -e "$place" ] || [ ! -e "$other" ] || { mkdir -p "$(dirname "$place")" && ln -s "$other" "$place"; }
  done <next/volumes
  if [ -s last/files ]; then cat next/files; else without stack/files next/files; fi | ${path} | while IFS= read -r file; do
    folder=$(dirname "shared/repo/$file")
    mkdir -p "$folder" 2>/dev/null
    # A container has made it its own.
    [ -w "$folder" ] || continue
    if cmp -s "next/repo/$file" "shared/repo/$file"; then continue; fi
    if [ -f "shared/repo/$file" ] && ! is_ours "$file"; then echo "$file was written to on the host: it stays."; continue; fi
    rm -f "shared/repo/$file" 2>/dev/null || rmdir "shared/repo/$file"
    cp -P "next/repo/$file" "shared/repo/$file" || exit 1
  done || return 1
  rm -rf names last stack && mv next stack
}
services() { docker ps "$@" ${OF_STACK} --format '{{.ID}} {{.Label "com.docker.compose.service"}}'; }
# Where nobody has written down whether a service is to be restarted, one that stays is, with its host too.
outlive_host() {
  services --filter label=${NO_POLICY} | while read -r id service; do
    grep -qxFe "$service" stack/lasting && docker update --restart unless-stopped "$id" >/dev/null
  done
}
by= since=0 version=
[ ! -e deploying ] || read -r by since version <deploying
`

/** Compose, for the shared services as they are now. */
export const stackCommand = (stack: string, compose = 'stack.json'): string => {
  const file = (name: string) => `"$HOME"/.plovin/${shellQuoted(`${stack}/stack/${name}`)}`
  return [
    `docker compose --ansi never -p ${shellQuoted(stack)}`,
    `--env-file ${file('defaults.env')} --env-file ${file('variables.env')} -f ${file(compose)}`,
  ].join(' ')
}

/** In digits, for a shell to compare. */
const sinceOf = ({ deployment }: StepContext): string => deployment.createdAt.replace(/\D/g, '')

/**
 * Starts them as the version of the plan needs them. Those that it doesn't have go on: the live version may need them. But
 * two of different names never write the same data.
 */
export async function changeStack(
  context: StepContext,
  { project: stack, stack: names }: ComposePlan,
  file: 'stack.json' | 'again.json' = 'stack.json',
): Promise<void> {
  const { plan, deployment, liveVersion, activity } = context
  if (!plan.changes.some(({ kind }) => kind === 'stack')) await context.before({ kind: 'stack', name: stack })
  const own = shellQuoted(deployment.id)
  const folder = shellQuoted(`versions/${plan.version}/stack`)
  const prepare = `${script(stack)}
[ -e ${folder}/files ] || exit 0
if [ "$by" != ${own} ] && { [ -z "$by" ] || [ "$version" = ${shellQuoted(liveVersion ?? '')} ]; }; then
  # What runs has passed.
  rm -rf before && mkdir before && { [ ! -d stack ] || cp -RP stack/. before; } || exit 1
elif [ "$since" -gt ${sinceOf(context)} ]; then
  echo '${OVERTAKEN}'; exit 1
fi
echo ${own} ${sinceOf(context)} ${shellQuoted(plan.version)} >deploying && lay_out ${folder} || exit 1
[ -e stack/stack.json ] || exit 0
while IFS= read -r volume; do services --filter volume="$volume"; done <stack/volumes |
  sort -u | while read -r id service; do grep -qxFe "$service" stack/services || docker stop "$id" >/dev/null; done`
  if (names.length) activity(`Starting ${names.join(', ')} on ${plan.host}…`)
  await up(
    context,
    `${stackCommand(stack, file)} up -d`,
    UP_MS,
    `${prepare}\nexport COMPOSE_IGNORE_ORPHANS=1`,
  )
}

/** Once a version has passed, it is what the next one goes back to. Answers the containers that nobody needs anymore. */
export async function keepStack(context: StepContext, { project: stack }: ComposePlan): Promise<string[]> {
  const input = `${script(stack)}
[ "$by" = ${shellQuoted(context.deployment.id)} ] || exit 0
services | cut -d ' ' -f 2- | sort -u >stack/lasting
outlive_host
rm -rf before deploying
services -a | while read -r id service; do
  grep -qxFe "$service" stack/services || { docker inspect --format '{{slice .Name 1}}' "$id"; docker rm -f "$id" >/dev/null; }
done`
  const { stdout } = await onHost(context, 'sh -s', { echo: false, input })
  return stdout.split('\n').filter(Boolean)
}

/** Answers the services that run as before. Null: there were none, or another deployment has them by now. */
export async function restoreStack(context: StepContext, stack: string): Promise<string | null> {
  const prepare = `${script(stack)}
[ "$by" = ${shellQuoted(context.deployment.id)} ] && [ -e before/stack.json ] || exit 0
lay_out before || exit 1
# The name may belong to a later build by now.
${stackCommand(stack)} config --images | while read -r image; do docker tag "$image${PASSED}" "$image" 2>/dev/null; done`
  await up(context, `${stackCommand(stack, 'again.json')} up -d --remove-orphans`, UP_MS, prepare)
  const input = `${script(stack)}
[ "$by" = ${shellQuoted(context.deployment.id)} ] && [ -e before/stack.json ] || exit 0
outlive_host
services | cut -d ' ' -f 2- | sort
rm -rf before deploying`
  const { stdout } = await onHost(context, 'sh -s', { echo: false, input })
  return stdout.trim().split('\n').join(', ') || null
}

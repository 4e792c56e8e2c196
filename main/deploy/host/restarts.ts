// What a new version does to the live one through the services that they share: a database with other variables is
// restarted, and until the new version answers, visitors may get errors.

import { shellQuoted } from '../../core/process'
import { composeEnvText } from '../compose/variables'
import { stackLabels } from '../steps/names'
import type { StepContext } from '../steps/records'
import { onHost } from './on-host'

/**
 * The shared services that a deployment would restart, since they run with other variables than the setup's. Empty also where
 * that can't be told.
 */
export async function restartsAhead(context: StepContext): Promise<string[]> {
  const filters = Object.entries(stackLabels(context)).map(
    ([name, value]) => `--filter ${shellQuoted(`label=${name}=${value}`)}`,
  )
  // Compose is asked twice for the digests of the services. The files have the same names both times, so that only the variables'
  // values make a difference. They lie in a folder of their own ("look"), since those of the live version have to stay as they are. Where
  // nothing is deployed yet, the script ends at its second line.
  const script = `stack=$(docker network ls ${filters.join(' ')} --format '{{.Name}}' | head -n 1)
[ -n "$stack" ] && cd "$HOME/.plovin/$stack/stack" && [ -e stack.json ] || exit 0
umask 077
look=$(mktemp -d "$HOME/.plovin/look.XXXXXX") || exit 1
trap 'rm -rf "$look"' EXIT
trap 'exit 1' HUP INT TERM
sed "s,$PWD/variables.env,$look/variables.env,g" stack.json >"$look/stack.json"
services() {
  docker compose -p "$stack" --project-directory . --env-file defaults.env --env-file "$look/variables.env" \\
    -f "$look/stack.json" config --hash '*'
}
cp variables.env "$look" && services >"$look/before" && cat >"$look/variables.env" &&
  services | grep -vxFf "$look/before" | cut -d ' ' -f 1`
  const input = composeEnvText(context.setup?.env ?? {})
  const { stdout } = await onHost(context, script, { echo: false, input })
  return stdout.split('\n').filter(Boolean)
}

/**
 * A context that notes from Compose's output which running services are replaced, and says in the log what that means for the
 * live version.
 */
export function watchingRestarts(context: StepContext, stack: string): StepContext {
  const { plan, liveVersion, add } = context
  return {
    ...context,
    add(text, level) {
      add(text, level)
      const [, name = ''] = /^\s*Container (\S+)\s+Recreate\s*$/.exec(text) ?? []
      if (!name.startsWith(`${stack}-`)) return
      const service = name.slice(stack.length + 1).replace(/-\d+$/, '')
      plan.restarted = [...new Set([...(plan.restarted ?? []), service])]
      if (liveVersion) {
        add(`${service} restarts: ${liveVersion}, which is live, can’t use it meanwhile.`, 'warn')
      }
    },
  }
}

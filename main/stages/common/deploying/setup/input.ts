// Reads the fields of a deployment's setup from what its dialogs and the agents send. A field that they leave out keeps
// its stored value. A value that can't be used is refused with a sentence, which the dialog shows.

import type { DeploySetup } from '../../../../../common/deploy-setup'
import { parseExtraHosts } from '../../../../deploy/compose/extra-hosts'
import { SetupError } from '../../../../deploy/compose/ports'
import { isObject } from '../../text'
import { isHostname, placeOf, typedText } from './places'
import type { SetupInput } from './records'
import { checkCount, isOneLine, isVariableName, parseEnv } from './variables'

/**
 * Turns loosely typed input into the values of a setup, or throws a `SetupError`. Each reader gets
 * what was sent and the stored setup, and takes undefined as "left out". An empty text is a value
 * of its own, with which optional paths, names and the hosted address are cleared. The readers
 * hold no state; only `derivedOf` needs another one, `variablesOf`, to compare new values with
 * stored ones.
 */
const MOST_SMOKE_PATHS = 10

type Stored = DeploySetup | null

// ── Addresses ────────────────────────────────────────────────────────────────────────────────────────────────────

/** `isHosted`: a hosting service runs the product. Only then may the address be missing. */
export function hostnameOf({ hostname }: SetupInput, stored: Stored, isHosted: boolean): string {
  const name = String(hostname ?? stored?.hostname ?? '')
    .trim()
    .toLowerCase()
    .replace(/^https?:\/\//, '')
    .replace(/\/.*$/s, '')
    .replace(/\.$/, '')
  // An empty text doesn't fall back to the stored name, so a hosted product's address can be
  // cleared.
  if (isHostname(name) || (isHosted && !name)) return name
  throw new SetupError('Enter the test address as a full host name, like shop-test.example.com.')
}

export const forwardHostOf = ({ forwardHost }: SetupInput, stored: Stored): string | null =>
  placeOf(forwardHost, stored?.forwardHost, 'Forward host')
export const dnsTargetOf = ({ dnsTarget }: SetupInput, stored: Stored): string | null =>
  placeOf(dnsTarget, stored?.dnsTarget, 'DNS target')
/**
 * With `??`, a sent false wins over a stored true.
 */
export const proxiedOf = ({ proxied }: SetupInput, stored: Stored): boolean =>
  Boolean(proxied ?? stored?.proxied)
export const extraHostsOf = ({ extraHosts }: SetupInput, stored: Stored): readonly string[] =>
  parseExtraHosts(extraHosts, stored?.extraHosts)

export function smokePathsOf({ smokePaths }: SetupInput, stored: Stored): readonly string[] {
  // An empty list gets past this line, and ends as ['/'] below instead of the stored paths.
  if (!smokePaths) return stored?.smokePaths ?? ['/']
  const paths = (Array.isArray(smokePaths) ? smokePaths : [])
    .map(typedText)
    .filter(Boolean)
    .map(path => (path.startsWith('/') ? path : `/${path}`))
  // "//x" is another site's address, and no release could be gone back to with it.
  if (!paths.every(path => /^\/(?!\/)[\w\-./~%?=&+:@!$'()*,;]*$/.test(path))) {
    throw new SetupError('Smoke paths look like /, /login or /health.')
  }
  // Blank entries are gone by now and don't count.
  if (paths.length > MOST_SMOKE_PATHS) throw new SetupError(`Up to ${MOST_SMOKE_PATHS} smoke paths.`)
  return paths.length ? paths : ['/']
}

// ── Building ─────────────────────────────────────────────────────────────────────────────────────────────────────

export const dockerfileOf = ({ dockerfile }: SetupInput, stored: Stored): string | null =>
  dockerfile === undefined
    ? (stored?.dockerfile ?? null)
    : repositoryPathOf(dockerfile, 'The Dockerfile path')

/**
 * Another word isn't refused but passed over: "cloud" gives a stored "local", or "host" when
 * nothing is stored.
 */
export const buildOnOf = ({ buildOn }: SetupInput, stored: Stored): 'host' | 'local' =>
  [buildOn, stored?.buildOn].find(place => place === 'local' || place === 'host') ?? 'host'

/** A path in the repository. Null: none is given. `name` begins the sentence of a refusal: "The Dockerfile path" */
function repositoryPathOf(typed: unknown, name: string): string | null {
  const path = typedText(typed).replace(/^\.\//, '')
  // Only a whole segment ".." counts: "ops/../x" is refused, "a..b" isn't. The leading "./" is
  // already gone, so ".//x" is seen as "/x" and refused too.
  if (/^(?:[/\\]|[a-z]:)/i.test(path) || path.split(/[/\\]/).includes('..')) {
    throw new SetupError(`${name} is relative to the repository.`)
  }
  return path || null
}

export function composeOf(
  { composeFile, composeService }: SetupInput,
  stored: Stored,
): DeploySetup['compose'] {
  // Undefined is handed on as it is, since `viewSetup` shows it differently from null: it then
  // leaves out `composeFile`.
  if (composeFile === undefined && composeService === undefined) return stored?.compose
  const file = repositoryPathOf(
    composeFile === undefined ? (stored?.compose?.file ?? null) : composeFile,
    'The compose file path',
  )
  // Without a file the stack is given up, even when a service was sent along.
  if (!file) return null
  if (!/\.(?:ya?ml|json)$/i.test(file)) {
    throw new SetupError('The compose file is a .yml, .yaml or .json file.')
  }
  // When only the file is sent, the stored service is kept for it.
  const service = typedText(
    composeService === undefined ? (stored?.compose?.service ?? null) : composeService,
  )
  if (!service) throw new SetupError('Pick the service the test address routes to.')
  if (!/^[A-Za-z\d][\w.-]*$/.test(service)) {
    throw new SetupError(`“${service.slice(0, 40)}” isn’t a compose service name.`)
  }
  return { file, service }
}

export function variablesOf({ env, envMerge }: SetupInput, stored: Stored): Record<string, string> {
  if (typeof env !== 'string' && !isObject(env)) return { ...stored?.env }
  const variables = typeof env === 'string' ? parseEnv(env) : env
  for (const [name, value] of Object.entries(variables)) {
    if (!isVariableName(name)) throw new SetupError('A variable’s name has letters, digits and “_” only.')
    // The sentence names the variable but not its value, which may be a secret.
    if (typeof value !== 'string' || !isOneLine(value)) {
      throw new SetupError(`${name}: values must fit on one line.`)
    }
  }
  // With A=1 and B=2 stored and B=3 sent, merging gives A=1 and B=3. Without `envMerge` only B=3
  // is left, so names that weren't sent are removed.
  return checkCount(envMerge ? { ...stored?.env, ...variables } : { ...variables })
}

/**
 * Names of the variables that the application has worked out itself. One that the user changes isn't among them any
 * more.
 */
export function derivedOf(sent: SetupInput, stored: Stored): string[] {
  const env = variablesOf(sent, stored)
  // With A=1 stored as derived, A stays while it is 1, and is dropped when it becomes 2 or is
  // removed. `name in env` is needed because a name missing on both sides would compare as equal.
  return (stored?.derived ?? []).filter(name => name in env && env[name] === stored?.env[name])
}

// ── Where a service hosts the product ────────────────────────────────────────────────────────────────────────────

const typedOrStored = (typed: string | null | undefined, stored: string | null | undefined): string | null =>
  (typed === undefined ? stored : typedText(typed)) || null

export function vercelOf({ vercelTeam, vercelProject }: SetupInput, stored: Stored): DeploySetup['vercel'] {
  if (vercelTeam === undefined && vercelProject === undefined) return stored?.vercel
  const team = typedOrStored(vercelTeam, stored?.vercel?.team)
  // Lowercased before the check, so "My-Shop" is taken as "my-shop" and not refused.
  const project = typedOrStored(vercelProject, stored?.vercel?.project)?.toLowerCase() ?? null
  if (team && !/^[\w-]{1,100}$/.test(team)) throw new SetupError('Pick the Vercel team from the list.')
  // One character, or up to 98 between a first and a last one, which must be a letter or digit:
  // 100 at most.
  if (project && !/^[a-z\d](?:[a-z\d._-]{0,98}[a-z\d])?$/.test(project)) {
    throw new SetupError(
      'The Vercel project name uses lowercase letters, digits, “.”, “_” and “-” (up to 100).',
    )
  }
  return { team, project }
}

export function githubActionsOf(
  { githubActionsWorkflow }: SetupInput,
  stored: Stored,
): DeploySetup['githubActions'] {
  if (githubActionsWorkflow === undefined) return stored?.githubActions
  // The folder may be typed along: ".github/workflows/deploy.yml" becomes "deploy.yml". Any slash
  // that is left is refused below.
  const workflow = typedText(githubActionsWorkflow).replace(/^\.github\/workflows\//i, '') || null
  if (workflow && !/^[\w.-]{1,100}\.ya?ml$/i.test(workflow)) {
    throw new SetupError('The workflow is a file name like deploy.yml.')
  }
  // A cleared workflow is stored as an object with null, unlike one that was never set, which
  // stays undefined.
  return { workflow }
}

// Makes the setup of an environment out of what its dialogs send. What they leave out keeps its value; what can't be is refused
// with a sentence, which the dialog shows.

import { parseExtraHosts } from '../../../deploy/compose/extra-hosts'
import type { DeployRoute } from '../../../deploy/records'
import type { DeploySetup } from '../../../deploy/setup'
import { isHostname, placeOf, SetupError, typedText } from '../../common/deploying/setup/places'
import {
  isOneLine,
  isVariableName,
  limited,
  parseEnv,
  VariablesError,
} from '../../common/deploying/setup/variables'
import { isObject } from '../../common/text'
import type { SetupInput } from '../records'
import { portsOf } from './ports'

const MOST_SMOKE_PATHS = 10

/** Throws a `SetupError`, or the error of the ports, the extra hosts or the variables. */
export function setupFrom(input: SetupInput, stored: DeploySetup | null, route: DeployRoute): DeploySetup {
  const isHosted = route !== 'docker'
  const hostname = hostnameOf(input.hostname ?? stored?.hostname ?? '', isHosted)
  const { containerPort, ports } = portsOf(input, stored, isHosted)
  const smokePaths = input.smokePaths ? smokePathsOf(input.smokePaths) : (stored?.smokePaths ?? ['/'])
  const dockerfile =
    input.dockerfile === undefined
      ? (stored?.dockerfile ?? null)
      : fileOf(input.dockerfile, 'The Dockerfile path')
  const env = limited(variablesOf(input, stored?.env ?? {}))
  const forwardHost = placeOf(input.forwardHost, stored?.forwardHost, 'Forward host')
  const dnsTarget = placeOf(input.dnsTarget, stored?.dnsTarget, 'DNS target')
  const compose = composeOf(input, stored)
  const extraHosts = parseExtraHosts(input.extraHosts, stored?.extraHosts)
  const vercel = vercelOf(input, stored)
  const githubActions = githubActionsOf(input, stored)
  return {
    ...{ hostname, containerPort, forwardHost, dnsTarget },
    proxied: Boolean(input.proxied ?? stored?.proxied),
    ...{ smokePaths, dockerfile },
    ...(compose !== undefined && { compose }),
    env,
    // What the user has changed isn't the application's any more.
    derived: (stored?.derived ?? []).filter(name => name in env && env[name] === stored?.env[name]),
    buildOn: [input.buildOn, stored?.buildOn].find(place => place === 'local' || place === 'host') ?? 'host',
    ...{ ports, extraHosts },
    ...(vercel && { vercel }),
    ...(githubActions && { githubActions }),
  }
}

// ── Addresses ────────────────────────────────────────────────────────────────────────────────────────────────────

function hostnameOf(typed: string, isHosted: boolean): string {
  const name = String(typed)
    .trim()
    .toLowerCase()
    .replace(/^https?:\/\//, '')
    .replace(/\/.*$/s, '')
    .replace(/\.$/, '')
  if (isHostname(name) || (isHosted && !name)) return name
  throw new SetupError('Enter the test address as a full host name, like shop-test.example.com.')
}

function smokePathsOf(typed: readonly unknown[]): string[] {
  const paths = (Array.isArray(typed) ? typed : [])
    .map(typedText)
    .filter(Boolean)
    .map(path => (path.startsWith('/') ? path : `/${path}`))
  if (!paths.every(path => /^\/[\w\-./~%?=&+:@!$'()*,;]*$/.test(path)))
    throw new SetupError('Smoke paths look like /, /login or /health.')
  if (paths.length > MOST_SMOKE_PATHS) throw new SetupError(`Up to ${MOST_SMOKE_PATHS} smoke paths.`)
  return paths.length ? paths : ['/']
}

// ── Building ─────────────────────────────────────────────────────────────────────────────────────────────────────

/** Of the repository. */
function fileOf(typed: unknown, what: string): string | null {
  const path = typedText(typed).replace(/^\.\//, '')
  if (/^(?:[/\\]|[a-z]:)/i.test(path) || path.split(/[/\\]/).includes('..'))
    throw new SetupError(`${what} is relative to the repository.`)
  return path || null
}

function composeOf(
  { composeFile, composeService }: SetupInput,
  stored: DeploySetup | null,
): DeploySetup['compose'] {
  if (composeFile === undefined && composeService === undefined) return stored?.compose
  const file = fileOf(
    composeFile === undefined ? (stored?.compose?.file ?? null) : composeFile,
    'The compose file path',
  )
  if (!file) return null
  if (!/\.(?:ya?ml|json)$/i.test(file))
    throw new SetupError('The compose file is a .yml, .yaml or .json file.')
  const service = typedText(
    composeService === undefined ? (stored?.compose?.service ?? null) : composeService,
  )
  if (!service) throw new SetupError('Pick the service the test address routes to.')
  if (!/^[A-Za-z\d][\w.-]*$/.test(service))
    throw new SetupError(`“${service.slice(0, 40)}” isn’t a compose service name.`)
  return { file, service }
}

function variablesOf({ env, envMerge }: SetupInput, stored: DeploySetup['env']): Record<string, string> {
  if (typeof env !== 'string' && !isObject(env)) return { ...stored }
  const given = typeof env === 'string' ? parseEnv(env) : env
  for (const [name, value] of Object.entries(given)) {
    if (!isVariableName(name)) throw new VariablesError('A variable’s name has letters, digits and “_” only.')
    if (typeof value !== 'string' || !isOneLine(value))
      throw new VariablesError(`${name}: values must fit on one line.`)
  }
  return envMerge ? { ...stored, ...given } : { ...given }
}

// ── Where a service hosts the product ────────────────────────────────────────────────────────────────────────────

const given = (typed: string | null | undefined, stored: string | null | undefined): string | null =>
  (typed === undefined ? stored : typedText(typed)) || null

function vercelOf(
  { vercelTeam, vercelProject }: SetupInput,
  stored: DeploySetup | null,
): DeploySetup['vercel'] {
  if (vercelTeam === undefined && vercelProject === undefined) return stored?.vercel
  const team = given(vercelTeam, stored?.vercel?.team)
  const project = given(vercelProject, stored?.vercel?.project)?.toLowerCase() ?? null
  if (team && !/^[\w-]{1,100}$/.test(team)) throw new SetupError('Pick the Vercel team from the list.')
  if (project && !/^[a-z\d](?:[a-z\d._-]{0,98}[a-z\d])?$/.test(project)) {
    throw new SetupError(
      'The Vercel project name uses lowercase letters, digits, “.”, “_” and “-” (up to 100).',
    )
  }
  return { team, project }
}

function githubActionsOf(
  { githubActionsWorkflow }: SetupInput,
  stored: DeploySetup | null,
): DeploySetup['githubActions'] {
  if (githubActionsWorkflow === undefined) return stored?.githubActions
  const workflow = typedText(githubActionsWorkflow).replace(/^\.github\/workflows\//i, '') || null
  if (workflow && !/^[\w.-]{1,100}\.ya?ml$/i.test(workflow))
    throw new SetupError('The workflow is a file name like deploy.yml.')
  return { workflow }
}

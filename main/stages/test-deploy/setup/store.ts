// The setup of a project's test environment, sealed on this computer: nobody else's computer deploys with it, and the values of
// its variables never leave it but for the host.

import { fail, ok, type Result } from '../../../core/result'
import { openSealedFile, writeSealedFile } from '../../../core/sealed-file'
import { ExtraHostsError } from '../../../deploy/compose/extra-hosts'
import { HostPortsError } from '../../../deploy/compose/host-ports'
import { PortsError, parsePorts, portOf } from '../../../deploy/compose/ports'
import type { DeployRoute } from '../../../deploy/records'
import type { DeploySetup } from '../../../deploy/setup'
import { serialized } from '../../../git'
import { keepFormer } from '../../common/deploying/setup/secrets'
import { isOneLine, isVariableName, VariablesError } from '../../common/deploying/setup/variables'
import { isObject } from '../../common/text'
import type { SetupInput, SetupView } from '../records'
import { SetupError, setupFrom } from './input'

/** Ids come from the service, and stand in names of files. */
export const fileNameOf = (projectId: string, ending: string, folder = 'stage08'): string =>
  `${folder}/${projectId.replace(/[^\w-]/g, '_')}.${ending}`

const fileOf = (projectId: string) => fileNameOf(projectId, 'env.bin')

/** Fails when there is one that can't be opened now: that is not the same as none. */
export async function readSetup(projectId: string): Promise<Result<DeploySetup | null>> {
  const opened = await openSealedFile(fileOf(projectId))
  if (opened.ok) return ok(isObject(opened.data) ? migrated(opened.data as unknown as StoredSetup) : null)
  const { code, message } = opened.error
  return fail(code, `The setup can’t be opened: ${message}`)
}

/** As earlier versions have written it. */
type StoredSetup = Omit<DeploySetup, 'buildOn'> & { buildOn?: string; hostPorts?: unknown }

function migrated({ hostPorts, buildOn, ...stored }: StoredSetup): DeploySetup {
  const ports = portsIn(stored.ports)
  const [oldPort] = Array.isArray(hostPorts) ? hostPorts : []
  const host = ports.length ? null : portOf(oldPort)
  const container = ports[0]?.container ?? stored.containerPort
  return {
    ...stored,
    containerPort: container,
    ports: host && container ? [{ container, host }] : ports,
    buildOn: buildOn === 'mac' || buildOn === 'local' ? 'local' : 'host',
  }
}

function portsIn(stored: unknown): NonNullable<DeploySetup['ports']> {
  try {
    return Array.isArray(stored) ? parsePorts(stored) : []
  } catch {
    return []
  }
}

/** What the input leaves out keeps its value. */
export const saveSetup = (
  projectId: string,
  input: SetupInput,
  route: DeployRoute,
): Promise<Result<DeploySetup>> =>
  changeSetup(projectId, stored => {
    if (!isObject(input)) throw new SetupError('Nothing to save.')
    return setupFrom(input, stored, route)
  })

/** Adds values that the application has worked out, where nothing is set. */
export const addDerived = (
  projectId: string,
  values: Readonly<Record<string, string>>,
): Promise<Result<DeploySetup | null>> =>
  changeSetup(projectId, stored => {
    if (!stored) return null
    const added = Object.entries(values).filter(
      ([name, value]) =>
        isVariableName(name) && !Object.hasOwn(stored.env, name) && value && isOneLine(value),
    )
    if (!added.length) return stored
    return {
      ...stored,
      env: { ...stored.env, ...Object.fromEntries(added) },
      derived: [...new Set([...(stored.derived ?? []), ...added.map(([name]) => name)])],
    }
  })

const REFUSALS = [SetupError, PortsError, HostPortsError, ExtraHostsError, VariablesError]

/** Its message is for the dialog. */
export const isRefusal = (error: unknown): error is Error =>
  REFUSALS.some(refusal => error instanceof refusal)

/** One after the other: the agent and the user may both be at it. */
function changeSetup<S extends DeploySetup | null>(
  projectId: string,
  change: (stored: DeploySetup | null) => S,
): Promise<Result<S>> {
  return serialized(fileOf(projectId), async () => {
    const stored = await readSetup(projectId)
    if (!stored.ok) return stored
    try {
      const changed = change(stored.data)
      if (!changed || changed === stored.data) return ok(changed)
      const setup = stored.data ? (keepFormer(stored.data, changed) as S & DeploySetup) : changed
      const saved = await writeSealedFile(fileOf(projectId), setup)
      return saved.ok ? ok(setup) : saved
    } catch (error) {
      if (!isRefusal(error)) throw error
      return fail('validation_failed', error.message)
    }
  })
}

/** Without any variable's value. */
export function viewSetup(setup: DeploySetup): SetupView {
  const { env, derived = [], compose, vercel, githubActions } = setup
  return {
    ...{ hostname: setup.hostname, containerPort: setup.containerPort },
    ...{ forwardHost: setup.forwardHost ?? null, dnsTarget: setup.dnsTarget ?? null },
    ...{ proxied: setup.proxied, smokePaths: [...setup.smokePaths], dockerfile: setup.dockerfile },
    ...(compose !== undefined && { composeFile: compose?.file ?? null }),
    composeService: compose?.service ?? null,
    envKeys: Object.keys(env),
    derivedKeys: derived.filter(name => Object.hasOwn(env, name)),
    buildOn: setup.buildOn ?? 'host',
    ports: [...(setup.ports ?? [])],
    extraHosts: [...(setup.extraHosts ?? [])],
    ...{ vercelTeam: vercel?.team ?? null, vercelProject: vercel?.project ?? null },
    githubActionsWorkflow: githubActions?.workflow ?? null,
  }
}

// Reads and saves the setup of a project's test environment. It is kept on this computer, in an encrypted file.

import type { DeploySetup } from '../../../../common/deploy-setup'
import type { Result } from '../../../core/result'
import { portOf, SetupError } from '../../../deploy/compose/ports'
import type { DeployRoute } from '../../../deploy/records'
import { setupFrom } from '../../common/deploying/setup/fields'
import type { SetupInput } from '../../common/deploying/setup/records'
import { sealedSetups, storedPorts } from '../../common/deploying/setup/sealed'
import { isOneLine, isVariableName } from '../../common/deploying/setup/variables'
import { projectFile } from '../../common/project-file'
import { isObject } from '../../common/text'

const setups = sealedSetups<DeploySetup>({
  name: 'setup',
  fileOf: projectId => projectFile('stage08', projectId, 'env.bin'),
  complete: stored => migrateSetup(stored as unknown as StoredSetup),
})

export const readSetup = setups.read

/** Earlier versions of the application wrote these fields in another form. */
type StoredSetup = Omit<DeploySetup, 'buildOn'> & { buildOn?: string; hostPorts?: unknown }

function migrateSetup({ hostPorts, buildOn, ...stored }: StoredSetup): DeploySetup {
  const ports = storedPorts(stored.ports)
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

/** Fields that the input leaves out keep their values. */
export const saveSetup = (
  projectId: string,
  input: SetupInput,
  route: DeployRoute,
): Promise<Result<DeploySetup>> =>
  setups.change(projectId, stored => {
    if (!isObject(input)) throw new SetupError('Nothing to save.')
    return setupFrom(input, stored, route)
  })

/**
 * Adds variables whose values the application has worked out. `valuesBefore` are the variables that it has looked at for that:
 * if somebody has changed one of them since, that change stays.
 */
export const addDerived = (
  projectId: string,
  values: Readonly<Record<string, string>>,
  valuesBefore: Readonly<Record<string, string>> = {},
): Promise<Result<DeploySetup | null>> =>
  setups.change(projectId, stored => {
    if (!stored) return null
    const added = Object.entries(values).filter(
      ([name, value]) =>
        isVariableName(name) && stored.env[name] === valuesBefore[name] && value && isOneLine(value),
    )
    if (!added.length) return stored
    return {
      ...stored,
      env: { ...stored.env, ...Object.fromEntries(added) },
      derived: [...new Set([...(stored.derived ?? []), ...added.map(([name]) => name)])],
    }
  })

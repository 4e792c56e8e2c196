// The setup of production, sealed on this computer: the values of its variables never leave it but for the host.

import { fail, ok, type Result } from '../../../core/result'
import { openSealedFile, writeSealedFile } from '../../../core/sealed-file'
import { parsePorts, portOf } from '../../../deploy/compose/ports'
import type { DeploySetup, HostPort } from '../../../deploy/setup'
import { serialized } from '../../../git'
import { keepFormer } from '../../common/deploying/setup/secrets'
import { isObject } from '../../common/text'
import { fileNameOf, isRefusal } from '../../test-deploy/setup/store'
import type { ProductionSetup } from '../records'
import { setupFrom } from './input'

export const FOLDER = 'stage10'

const fileOf = (projectId: string) => fileNameOf(projectId, 'production.bin', FOLDER)

/** Fails when there is one that can't be opened now: that is not the same as none. */
export async function readSetup(projectId: string): Promise<Result<ProductionSetup | null>> {
  const opened = await openSealedFile(fileOf(projectId))
  if (opened.ok) return ok(isObject(opened.data) ? complete(opened.data) : null)
  const { code, message } = opened.error
  return fail(code, `The production setup can’t be opened: ${message}`)
}

/** What the input leaves out keeps its value. `test` is the test environment's setup: production has an address and ports of its own. */
export const writeSetup = (
  projectId: string,
  input: unknown,
  test: DeploySetup | null,
): Promise<Result<ProductionSetup>> =>
  serialized(fileOf(projectId), async () => {
    const stored = await readSetup(projectId)
    if (!stored.ok) return stored
    if (!isObject(input)) return fail('validation_failed', 'Nothing to save.')
    try {
      const changed = setupFrom(input as unknown as Parameters<typeof setupFrom>[0], stored.data, test)
      const setup = stored.data ? keepFormer(stored.data, changed) : changed
      const saved = await writeSealedFile(fileOf(projectId), setup)
      return saved.ok ? ok(setup) : saved
    } catch (error) {
      if (!isRefusal(error)) throw error
      return fail('validation_failed', error.message)
    }
  })

/** Earlier versions have written fewer fields, and `hostPorts` in place of the ports. */
function complete({ hostPorts, ...stored }: Record<string, unknown>): ProductionSetup {
  const setup: Omit<ProductionSetup, 'proxied'> = {
    // Whether it is proxied was the test environment's to say.
    ...{ hostname: '', dnsTarget: null, smokePaths: [], migrationCommand: null },
    ...{ extraHosts: [], containerPort: null, env: {} },
    ...stored,
    ports: portsIn(stored.ports),
  }
  const [first] = Array.isArray(hostPorts) ? hostPorts : []
  const host = setup.ports.length ? null : portOf(first)
  if (!host) return setup as ProductionSetup
  // Which port of the container it was is found out with the test environment's setup.
  return { ...setup, ports: [{ container: setup.containerPort ?? 0, host }] } as ProductionSetup
}

function portsIn(stored: unknown): HostPort[] {
  try {
    return Array.isArray(stored) ? [...parsePorts(stored)] : []
  } catch {
    return []
  }
}

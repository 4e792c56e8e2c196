// Does what helps against a known failure.

import { getShellEnv } from '../../../core/process'
import type { DeployStepKey } from '../../../deploy/records'
import { stageRoute, stepKeysOf } from '../../common/deploying/deployments'
import { localhostFixes } from '../../common/deploying/setup/services'
import { patchSetup } from '../chat/setup'
import type { Stage08Memory } from '../memory'
import { fillIn } from '../preflight/fill-in'
import { lastEvent, planOf } from '../record/fold'
import { retryFrom } from '../record/phase'
import type { AutoFixNote } from '../records'
import { addDerived } from '../setup/store'
import { namesText } from '../view/words'
import type { KnownFailure } from './match'

type Told = Pick<AutoFixNote, 'detail' | 'outcome'>

const failed = (detail: string): Told => ({ outcome: 'failed', detail })
const asked = (detail: string): Told => ({ outcome: 'asked', detail })

/** "Retrying from step 3." */
export function retrying(record: Stage08Memory, otherwise: DeployStepKey): string {
  const [deployment] = record.deployments
  const place = stepKeysOf(deployment ?? null, stageRoute(record)).indexOf(retryFrom(record) ?? otherwise)
  return `Retrying from step ${place + 1}.`
}

/** A retry follows on what was "applied". */
export async function remedy(
  record: Stage08Memory,
  { action, cause, restartFrom }: KnownFailure,
  signal: AbortSignal,
): Promise<Told> {
  const applied = (): Told => ({ outcome: 'applied', detail: `${cause} ${retrying(record, restartFrom)}` })
  switch (action.kind) {
    case 'ask':
      return asked(action.what)
    case 'rerun':
    case 'tls':
      record.retryAt = restartFrom
      return applied()
    case 'setup': {
      const saved = await patchSetup(record, action.patch)
      return saved.ok ? applied() : failed(`Couldn’t change the setup: ${saved.error.message}`)
    }
    case 'variables': {
      const left = await setVariables(record, action, signal)
      return left.length
        ? asked(`Set ${namesText(left)} (environment setup → Variables, or the Agent block), then retry.`)
        : applied()
    }
    case 'localhost': {
      const env = localhostFixes(record.setup?.env ?? {}, record.composeModel)
      const names = Object.keys(env)
      if (!names.length) {
        const where = `localhost:${action.ports.join(', ')}`
        return asked(
          `${cause} Point the variable that names ${where} at the service (environment setup → Variables).`,
        )
      }
      const saved = await patchSetup(record, { env, envMerge: true })
      if (!saved.ok) return failed(`Couldn’t change the variables: ${saved.error.message}`)
      return { outcome: 'applied', detail: `Pointed ${namesText(names)} at the compose services.` }
    }
  }
}

/** Answers the names of those that nobody can know but the user. */
async function setVariables(
  record: Stage08Memory,
  { values, ask }: Extract<KnownFailure['action'], { kind: 'variables' }>,
  signal: AbortSignal,
): Promise<string[]> {
  const examples = lastEvent(record, 'preflight')?.preflight.needs ?? []
  const needs = ask.map(name => ({
    name,
    example: examples.find(need => need.name === name)?.example ?? null,
  }))
  const place = {
    https: planOf(record)?.https ?? true,
    model: record.composeModel,
    env: await getShellEnv(),
    signal,
  }
  const left = (await fillIn(record, needs, place)).needs
  const saved = await addDerived(record.project.id, values)
  if (!saved.ok) throw new Error(saved.error.message)
  record.setup = saved.data
  return left.map(({ name }) => name)
}

// Carries out what helps against a known failure.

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

type RemedyResult = Pick<AutoFixNote, 'detail' | 'outcome'>

const failed = (detail: string): RemedyResult => ({ outcome: 'failed', detail })
const needsUser = (detail: string): RemedyResult => ({ outcome: 'asked', detail })

/** "Retrying from step 3." `fallback` is the step to name when the record doesn't tell where a retry begins. */
export function retryingText(record: Stage08Memory, fallback: DeployStepKey): string {
  const [deployment] = record.deployments
  const keys = stepKeysOf(deployment ?? null, stageRoute(record))
  return `Retrying from step ${keys.indexOf(retryFrom(record) ?? fallback) + 1}.`
}

/** With the outcome "applied", the deployment is tried again. */
export async function applyRemedy(
  record: Stage08Memory,
  { action, cause, restartFrom }: KnownFailure,
  signal: AbortSignal,
): Promise<RemedyResult> {
  const applied = (): RemedyResult => ({
    outcome: 'applied',
    detail: `${cause} ${retryingText(record, restartFrom)}`,
  })
  switch (action.kind) {
    case 'ask':
      return needsUser(action.what)
    case 'rerun':
    // The steps that run again ask for a new certificate by themselves.
    case 'tls':
      record.retryAt = restartFrom
      return applied()
    case 'setup': {
      const saved = await patchSetup(record, action.patch)
      return saved.ok ? applied() : failed(`Couldn’t change the setup: ${saved.error.message}`)
    }
    case 'variables': {
      const unsetNames = await setVariables(record, action, signal)
      return unsetNames.length
        ? needsUser(
            `Set ${namesText(unsetNames)} (environment setup → Variables, or the Agent block), then retry.`,
          )
        : applied()
    }
    case 'localhost': {
      const env = localhostFixes(record.setup?.env ?? {}, record.composeModel)
      const names = Object.keys(env)
      if (!names.length) {
        const where = `localhost:${action.ports.join(', ')}`
        return needsUser(
          `${cause} Point the variable that names ${where} at the service (environment setup → Variables).`,
        )
      }
      const saved = await patchSetup(record, { env, envMerge: true })
      if (!saved.ok) return failed(`Couldn’t change the variables: ${saved.error.message}`)
      return { outcome: 'applied', detail: `Pointed ${namesText(names)} at the compose services.` }
    }
  }
}

/** Sets the variables as far as their values are known. Answers the names of those that only the user can set. */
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
  const openNeeds = (await fillIn(record, needs, place)).needs
  const saved = await addDerived(record.project.id, values)
  if (!saved.ok) throw new Error(saved.error.message)
  record.setup = saved.data
  return openNeeds.map(({ name }) => name)
}

// Works out values for variables that the product needs and nobody has set, and saves them in the setup.

import { hostLabel } from '../../../connectors'
import type { ComposeModel } from '../../../deploy/compose/model'
import { runningVariables } from '../../../deploy/host/running-variables'
import type { Deployment } from '../../../deploy/records'
import type { StepContext } from '../../../deploy/steps/records'
import { isAppSecret } from '../../common/deploying/setup/names'
import type { Stage08Memory } from '../memory'
import type { VariableNeed } from '../records'
import { type Derived, derive, FROM_RUNNING } from '../setup/derive'
import { addDerived, saveSetup } from '../setup/store'

interface FillInPlace extends Pick<StepContext, 'env' | 'signal'> {
  /** Whether visitors get the address with HTTPS, now or once it is published. */
  https: boolean
  model: ComposeModel | null
}

/** The answer's `needs` are the variables that are left: only the user knows their values. */
export async function fillIn(
  record: Stage08Memory,
  needs: readonly VariableNeed[],
  { https, model, env, signal }: FillInPlace,
): Promise<Derived> {
  const { setup, host, project } = record
  if (!setup) return { values: {}, reasons: {}, needs: [...needs] }
  const { hostname, containerPort, env: setVariables, derived: derivedNames } = setup

  const isAnyMissing = needs.some(({ name }) => !Object.hasOwn(setVariables, name))
  // `add` shows lines to the user. Nothing here is meant for them.
  const hostAccess = { project, environment: 'test', host, env, signal, add: () => {} } as const
  const running =
    isAnyMissing && host && wasDeployedElsewhere(record)
      ? await runningVariables({ ...hostAccess, plan: { host: hostLabel(host) } })
      : {}

  const derived = derive(needs, {
    hostname,
    containerPort,
    https,
    model,
    set: setVariables,
    running: { ...running, ...secretsInUse(record, setVariables) },
    ...(derivedNames && { derivedNames }),
    // Once a version has passed, even a value that equals its example is a real one.
    isProven: record.deployments.some(({ result }) => result === 'succeeded'),
  })
  if (Object.keys(derived.values).length) await saveDerived(record, derived, setVariables)
  return derived
}

const hasStarted = ({ steps }: Deployment): boolean =>
  steps.some(({ key, status }) => key === 'start_container' && status === 'succeeded')

/**
 * The application's secrets, such as an encryption key, once a version has started with them. They stay, even if they were
 * copied from the example file: data is encrypted with them by now, also in production, which gets its secrets from here.
 */
const secretsInUse = ({ deployments }: Stage08Memory, setVariables: Readonly<Record<string, string>>) =>
  deployments.some(hasStarted)
    ? Object.fromEntries(Object.entries(setVariables).filter(([name]) => isAppSecret(name)))
    : {}

/**
 * Whether another computer has deployed the version before. Then its variables are taken over from the running container: data
 * can't be decrypted with another key than the one generated there.
 */
function wasDeployedElsewhere({ deployments, index }: Stage08Memory): boolean {
  const earlier = deployments.slice(1).find(hasStarted)
  return earlier !== undefined && !Object.hasOwn(index, earlier.id)
}

async function saveDerived(
  record: Stage08Memory,
  { values, reasons }: Derived,
  valuesBefore: Readonly<Record<string, string>>,
): Promise<void> {
  const isFromRunning = ([name]: [string, string]) => reasons[name] === FROM_RUNNING
  const entries = Object.entries(values)
  const runningValues = Object.fromEntries(entries.filter(isFromRunning))
  const otherValues = Object.fromEntries(entries.filter(entry => !isFromRunning(entry)))
  const saved = await addDerived(record.project.id, otherValues, valuesBefore)
  if (!saved.ok) throw new Error(saved.error.message)
  record.setup = saved.data

  if (!Object.keys(runningValues).length) return
  // Somebody may have typed these on the other computer. So they are saved as if they were typed here, and are hidden in every log.
  const typed = await saveSetup(record.project.id, { env: runningValues, envMerge: true }, 'docker')
  if (!typed.ok) throw new Error(typed.error.message)
  record.setup = typed.data
}

// Gives the application the variables that can be worked out, where nothing is set.

import { hostLabel } from '../../../connectors'
import type { ComposeModel } from '../../../deploy/compose/model'
import { runningVariables } from '../../../deploy/host/running-variables'
import type { Deployment } from '../../../deploy/records'
import type { StepContext } from '../../../deploy/steps/records'
import { isAppSecret } from '../../common/deploying/setup/names'
import type { Stage08Memory } from '../memory'
import type { VariableNeed } from '../records'
import { type Derived, derive, RUNNING } from '../setup/derive'
import { addDerived, saveSetup } from '../setup/store'

interface Place extends Pick<StepContext, 'env' | 'signal'> {
  /** Whether the address has it, or will. */
  https: boolean
  model: ComposeModel | null
}

/** What is left over, only the user knows. */
export async function fillIn(
  record: Stage08Memory,
  needs: readonly VariableNeed[],
  { https, model, env, signal }: Place,
): Promise<Derived> {
  const { setup, host, project } = record
  if (!setup) return { values: {}, reasons: {}, needs: [...needs] }
  const { hostname, containerPort, env: set, derived: known } = setup
  const isMissing = needs.some(({ name }) => !Object.hasOwn(set, name))
  const look = { project, environment: 'test', host, env, signal, add: () => {} } as const
  const running =
    isMissing && host && isOthers(record)
      ? await runningVariables({ ...look, plan: { host: hostLabel(host) } })
      : {}
  const derived = derive(needs, {
    hostname,
    containerPort,
    https,
    model,
    set,
    running: { ...running, ...secretsInUse(record, set) },
    ...(known && { derived: known }),
    isProven: record.deployments.some(({ result }) => result === 'succeeded'),
  })
  if (Object.keys(derived.values).length) await save(record, derived, set)
  return derived
}

const hasStarted = ({ steps }: Deployment): boolean =>
  steps.some(({ key, status }) => key === 'start_container' && status === 'succeeded')

/** Even an example's: data is encrypted with it by now, in production too, which has it from here. */
const secretsInUse = ({ deployments }: Stage08Memory, set: Readonly<Record<string, string>>) =>
  deployments.some(hasStarted)
    ? Object.fromEntries(Object.entries(set).filter(([name]) => isAppSecret(name)))
    : {}

/** What another computer has generated and been given there must go on: data can't be decrypted with another key. */
function isOthers({ deployments, index }: Stage08Memory): boolean {
  const earlier = deployments.slice(1).find(hasStarted)
  return earlier !== undefined && !Object.hasOwn(index, earlier.id)
}

async function save(
  record: Stage08Memory,
  { values, reasons }: Derived,
  before: Readonly<Record<string, string>>,
): Promise<void> {
  const isTaken = ([name]: [string, string]) => reasons[name] === RUNNING
  const all = Object.entries(values)
  const taken = Object.fromEntries(all.filter(isTaken))
  const saved = await addDerived(
    record.project.id,
    Object.fromEntries(all.filter(pair => !isTaken(pair))),
    before,
  )
  if (!saved.ok) throw new Error(saved.error.message)
  record.setup = saved.data
  if (!Object.keys(taken).length) return
  // Somebody may have typed them, so they are kept as if they had been typed here: hidden in every log.
  const typed = await saveSetup(record.project.id, { env: taken, envMerge: true }, 'docker')
  if (!typed.ok) throw new Error(typed.error.message)
  record.setup = typed.data
}

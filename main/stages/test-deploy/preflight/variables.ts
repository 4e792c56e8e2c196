// Which variables the application names at the commit that is deployed, and whether each has a value: what can be worked out is
// filled in.

import type { ComposeModel } from '../../../deploy/compose/model'
import { runningVariables } from '../../../deploy/host/running-variables'
import type { StepContext } from '../../../deploy/steps/records'
import type { Stage08Memory } from '../memory'
import type { VariableNeed } from '../records'
import { derive, RUNNING, variableNeeds } from '../setup/derive'
import { addDerived, saveSetup } from '../setup/store'
import { namesText } from '../view/words'
import { composeAt, readingCommit } from './commit'
import { type Checked, row } from './rows'

export interface CheckedVariables extends Checked {
  needs: VariableNeed[]
  model: ComposeModel | null
  /** By the Dockerfile. */
  exposed: number | null
}

const NAMED = 5

/** `https`: whether the address will have it. */
export async function checkVariables(
  r: Stage08Memory,
  context: StepContext,
  https: () => Promise<boolean>,
): Promise<CheckedVariables> {
  const { plan, checkout } = context
  const { sha, compose, dockerfile, hostname, containerPort } = plan
  const nothing = { rows: [], needs: [], model: null, exposed: r.facts.exposedPort }
  if (!sha) return nothing
  const file = compose?.file ?? null
  const { named, composeText, dockerText } = await readingCommit(checkout, sha, async read => ({
    named: await variableNeeds(read, file),
    composeText: file && (await read(file)),
    dockerText: compose ? null : await read(dockerfile),
  }))
  const model = composeText ? await composeAt(context, composeText) : null
  const port = /^\s*EXPOSE\s+(\d{1,5})\b/im.exec(dockerText ?? '')?.[1]
  const found = { ...nothing, model, exposed: port ? Number(port) : nothing.exposed }
  const set = r.setup?.env ?? {}
  const count = Object.keys(set).length
  if (!named.length)
    return { ...found, rows: [row('variables', 'ok', `${count} set · no .env.example to check against`)] }

  const isMissing = named.some(({ name }) => !Object.hasOwn(set, name))
  const running = isMissing && isOthers(r, context) ? await runningVariables(context) : {}
  const from = { hostname, https: await https(), containerPort, model, set, running }
  const { values, reasons, needs } = derive(named, from)
  const filled = Object.keys(values)
  if (filled.length) await fillIn(r, values, reasons)
  const shown = filled.slice(0, NAMED).map(name => `${name} (${reasons[name]})`)
  const detail = filled.length
    ? `Filled ${filled.length}: ${shown.join(', ')}${filled.length > NAMED ? '…' : ''}`
    : `${named.length - needs.length} of ${named.length} from .env.example set`
  const rows = [row('variables', filled.length ? 'fixed' : 'ok', detail)]
  if (needs.length) {
    const names = namesText(needs.map(({ name }) => name))
    rows.push(row('variables', 'warn', `Not set (the app may need them): ${names}`, 'Variables to set'))
  }
  return { ...found, rows, needs }
}

/** What another computer has generated and been given there must go on: data can't be decrypted with another key. */
const isOthers = ({ deployments, index }: Stage08Memory, { deployment }: Pick<StepContext, 'deployment'>) => {
  const earlier = deployments.find(
    ({ id, steps }) =>
      id !== deployment.id &&
      steps.some(({ key, status }) => key === 'start_container' && status === 'succeeded'),
  )
  return earlier !== undefined && !Object.hasOwn(index, earlier.id)
}

async function fillIn(
  r: Stage08Memory,
  values: Readonly<Record<string, string>>,
  reasons: Readonly<Record<string, string>>,
): Promise<void> {
  const all = Object.entries(values)
  const taken = all.filter(([name]) => reasons[name] === RUNNING)
  const saved = await addDerived(
    r.project.id,
    Object.fromEntries(all.filter(([name]) => reasons[name] !== RUNNING)),
  )
  if (!saved.ok) throw new Error(saved.error.message)
  r.setup = saved.data
  if (!taken.length) return
  // Somebody may have typed them, so they are kept as if they had been typed here: hidden in every log.
  const typed = await saveSetup(r.project.id, { env: Object.fromEntries(taken), envMerge: true }, 'docker')
  if (!typed.ok) throw new Error(typed.error.message)
  r.setup = typed.data
}

// Which variables the application names at the commit that is deployed, and whether each has a value: what can be worked out is
// filled in.

import { exposedPort } from '../../../agents'
import type { ComposeModel } from '../../../deploy/compose/model'
import type { StepContext } from '../../../deploy/steps/records'
import type { Stage08Memory } from '../memory'
import type { VariableNeed } from '../records'
import { variableNeeds } from '../setup/derive'
import { namesText } from '../view/words'
import { composeAt, readingCommit } from './commit'
import { fillIn } from './fill-in'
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
  record: Stage08Memory,
  context: StepContext,
  https: () => Promise<boolean>,
): Promise<CheckedVariables> {
  const { plan, checkout } = context
  const { sha, compose, dockerfile } = plan
  const nothing = { rows: [], needs: [], model: null, exposed: record.facts.exposedPort }
  if (!sha) return nothing
  const file = compose?.file ?? null
  const { named, composeText, dockerText } = await readingCommit(checkout, sha, async read => ({
    named: await variableNeeds(read, file),
    composeText: file && (await read(file)),
    dockerText: compose ? null : await read(dockerfile),
  }))
  const model = composeText ? await composeAt(context, composeText) : null
  const found = { ...nothing, model, exposed: exposedPort(dockerText ?? '') ?? nothing.exposed }
  const count = Object.keys(record.setup?.env ?? {}).length
  if (!named.length) {
    return { ...found, rows: [row('variables', 'ok', `${count} set · no .env.example to check against`)] }
  }

  const place = { https: await https(), model, env: context.env, signal: context.signal }
  const { values, reasons, needs } = await fillIn(record, named, place)
  const filled = Object.keys(values)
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

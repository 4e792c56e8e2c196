// Checks that the variables that the product needs have values. They are named by the example files and the compose file of the
// commit that is deployed. Values that can be worked out are filled in.

import { exposedPort } from '../../../agents'
import type { ComposeModel } from '../../../deploy/compose/model'
import type { StepContext } from '../../../deploy/steps/records'
import type { Stage08Memory } from '../memory'
import type { VariableNeed } from '../records'
import { variableNeeds } from '../setup/derive'
import { namesText } from '../view/words'
import { composeAt, readingCommit } from './commit'
import { fillIn } from './fill-in'
import { type CheckResult, row } from './rows'

export interface VariablesCheck extends CheckResult {
  needs: VariableNeed[]
  model: ComposeModel | null
  /** The port in the Dockerfile's EXPOSE. */
  dockerfilePort: number | null
}

/** How many filled in variables the row names. */
const MOST_SHOWN = 5

/** `hasHttps` tells whether visitors will get the address with HTTPS. It is only asked when the product needs any variables. */
export async function checkVariables(
  record: Stage08Memory,
  context: StepContext,
  hasHttps: () => Promise<boolean>,
): Promise<VariablesCheck> {
  const { plan, checkout } = context
  const { sha, compose, dockerfile } = plan
  /** That of the Dockerfile in the folder, which may differ from the commit's. */
  const portInFolder = record.facts.exposedPort
  if (!sha) return { rows: [], needs: [], model: null, dockerfilePort: portInFolder }

  const composeFile = compose?.file ?? null
  const { neededVariables, composeText, dockerText } = await readingCommit(checkout, sha, async read => ({
    neededVariables: await variableNeeds(read, composeFile),
    composeText: composeFile && (await read(composeFile)),
    dockerText: compose ? null : await read(dockerfile),
  }))
  const model = composeText ? await composeAt(context, composeText) : null
  const dockerfilePort = exposedPort(dockerText ?? '') ?? portInFolder

  if (!neededVariables.length) {
    const count = Object.keys(record.setup?.env ?? {}).length
    const rows = [row('variables', 'ok', `${count} set · no .env.example to check against`)]
    return { rows, needs: [], model, dockerfilePort }
  }

  const place = { https: await hasHttps(), model, env: context.env, signal: context.signal }
  const { values, reasons, needs } = await fillIn(record, neededVariables, place)
  const filled = Object.keys(values)
  const filledTexts = filled.slice(0, MOST_SHOWN).map(name => `${name} (${reasons[name]})`)
  const detail = filled.length
    ? `Filled ${filled.length}: ${filledTexts.join(', ')}${filled.length > MOST_SHOWN ? '…' : ''}`
    : `${neededVariables.length - needs.length} of ${neededVariables.length} from .env.example set`

  const rows = [row('variables', filled.length ? 'fixed' : 'ok', detail)]
  if (needs.length) {
    const names = namesText(needs.map(({ name }) => name))
    const label = 'Variables to set'
    rows.push(row('variables', 'warn', `Not set (the app may need them): ${names}`, label))
  }
  return { rows, needs, model, dockerfilePort }
}

// What a report says: a few facts on top, then tables. csv.ts and pdf.ts make files of it.

import { pad2 } from '../../../common/texts'
import { formatDate } from '../../../common/times'
import { isTool, TOOL_NAMES } from '../../../common/tools'
import type { AgentMetrics, Kpi, ReportKind } from '../../../main/pipeline/records'
import type { Recorded } from './figures'
import type { Figures } from './metrics'

/**
 * Values stay raw here so that each format can write them its own way. Null means that there is no
 * value: the PDF prints a dash, the CSV leaves the cell empty.
 */
export type Cell = string | number | Date | null
export interface Table {
  heading: string
  /**
   * A column's `width` is its share of the table, compared with the
   * other columns. Those with `number` are aligned on the right.
   */
  columns: { title: string; width: number; number?: true }[]
  /**
   * Cells belong to columns by position, so a new column needs a cell at the same place in each
   * row.
   */
  rows: Cell[][]
  /** What is said when there are no rows. */
  empty: string
}
export interface ReportContent {
  title: string
  facts: [label: string, value: string][]
  tables: Table[]
}

/**
 * The title is also stored with each report, so new wording here doesn't rename the reports that
 * exist.
 */
export const TITLES: Record<ReportKind, string> = {
  performance: 'Agent performance',
  cost_by_agent: 'Cost by agent',
  failures: 'Failed agent runs',
  interventions: 'Human interventions',
}

/**
 * `project` is the name to print, not an id. The agent's name is looked up in `availableAgents`,
 * which isn't narrowed to the chosen agent.
 */
export function contentOf(kind: ReportKind, project: string, figures: Figures): ReportContent {
  const day = (time: string) => formatDate(time, { withYear: true })
  return {
    title: TITLES[kind],
    facts: [
      ['Project', project],
      ['Period', `${day(figures.from)} to ${day(figures.to)}`],
      ['Agent', figures.agent ? nameOfAgent(figures.agent, figures.availableAgents) : 'All agents'],
    ],
    tables: TABLES[kind](figures),
  }
}

/**
 * Being a `Record`, it doesn't compile until a new kind of report has its tables. The arrow
 * functions matter too: they look up `stageTable` and the other constants below when a report is
 * made. Naming those constants directly here would fail while the module loads.
 */
const TABLES: Record<ReportKind, (figures: Figures) => Table[]> = {
  performance: figures => [kpiTable(figures.kpis), stageTable(figures), agentTable(figures)],
  cost_by_agent: figures => [costTable(figures)],
  failures: figures => [failureTable(figures)],
  interventions: figures => [interventionTable(figures)],
}

/**
 * Keeps null as null, so that an unknown figure doesn't turn into 0.
 */
const rounded = (value: number | null, digits = 0) =>
  value === null ? null : Math.round(value * 10 ** digits) / 10 ** digits
/**
 * Takes a share from 0 to 1 and keeps one decimal: 2 / 3 becomes 66.7.
 */
const percent = (share: number | null) => (share === null ? null : rounded(share * 100, 1))
/**
 * Gives whole seconds, so 70,400 ms becomes 70 and anything under half a second becomes 0.
 */
const seconds = (ms: number | null) => (ms === null ? null : rounded(ms / 1000))

function nameOfStage(number: number, stages: AgentMetrics['stages']): string {
  // Has to come before the search, which would find nothing and give the number a made-up stage
  // name.
  if (number < 1) return 'A stage that was removed'
  const name = stages.find(stage => stage.stageNumber === number)?.name ?? 'Stage'
  // Stage 1 called Testing reads "01 · Testing". A number that the project doesn't know still gets
  // a label, such as "07 · Stage".
  return `${pad2(number)} · ${name}`
}

/** `agent` is a tool, or the id of an AI teammate, whose name is among `named`. */
function nameOfAgent(agent: string, named: { agent: string; name: string | null }[]): string {
  const toolName = isTool(agent) ? TOOL_NAMES[agent] : agent.replaceAll('_', ' ')
  // A teammate's own name comes first. Tools have null there and fall back to their usual name, so
  // `claude_code` reads "Claude Code".
  return named.find(each => each.agent === agent)?.name ?? toolName
}

function kpiTable(kpis: AgentMetrics['kpis']): Table {
  // Hands `shown` one argument, which is why `rounded` can be passed as it is and rounds to whole
  // numbers. Both periods go through the same function and stay comparable.
  const row = (name: string, kpi: Kpi, shown: (value: number | null) => number | null): Cell[] => [
    name,
    shown(kpi.value),
    shown(kpi.previous),
  ]
  return {
    heading: 'Summary',
    columns: [
      { title: 'Metric', width: 5 },
      { title: 'Value', width: 2, number: true },
      { title: 'Previous period', width: 2, number: true },
    ],
    rows: [
      row('Tasks completed', kpis.tasksCompleted, rounded),
      row('Success rate (%)', kpis.successRate, percent),
      row('Avg. task duration (s)', kpis.avgTaskDurationMs, seconds),
      row('Tokens used', kpis.tokens, rounded),
      row('Agent cost (USD)', kpis.costUsd, value => rounded(value, 2)),
      row('Human interventions', kpis.humanInterventions, rounded),
    ],
    empty: '',
  }
}

/**
 * Lists stages without runs too. Their rate is null and shows as missing, since 0% would say that
 * every attempt had failed.
 */
const stageTable = ({ stages }: Figures): Table => ({
  heading: 'Stages',
  columns: [
    { title: 'Stage', width: 5 },
    { title: 'Runs', width: 2, number: true },
    { title: 'First-attempt success (%)', width: 3, number: true },
  ],
  rows: stages.map(stage => [
    nameOfStage(stage.stageNumber, stages),
    stage.runs,
    percent(stage.firstAttemptRate),
  ]),
  empty: 'This project has no stages.',
})

const NO_AGENT = 'No agent ran in this period.'

const agentTable = ({ agents }: Figures): Table => ({
  heading: 'Agents',
  columns: [
    { title: 'Agent', width: 4 },
    { title: 'Model', width: 4 },
    { title: 'Runs', width: 2, number: true },
    { title: 'Success (%)', width: 2, number: true },
    { title: 'Avg. time (s)', width: 2, number: true },
  ],
  rows: agents.map(each => [
    nameOfAgent(each.agent, agents),
    each.model,
    each.runs,
    percent(each.successRate),
    seconds(each.avgDurationMs),
  ]),
  empty: NO_AGENT,
})

/**
 * An agent whose turns reported no cost gets an empty value here, not a cost of 0.
 */
const costTable = ({ agents }: Figures): Table => ({
  heading: 'Agents',
  columns: [
    { title: 'Agent', width: 4 },
    { title: 'Model', width: 4 },
    { title: 'Runs', width: 2, number: true },
    { title: 'Tokens', width: 3, number: true },
    { title: 'Cost (USD)', width: 2, number: true },
  ],
  rows: agents.map(each => [
    nameOfAgent(each.agent, agents),
    each.model,
    each.runs,
    each.tokens,
    rounded(each.costUsd, 2),
  ]),
  empty: NO_AGENT,
})

/**
 * Copies before it reverses, because `reverse` works in place and would turn round the rows in
 * `figures` as well. It does not sort: the queries must deliver the oldest first.
 */
const newestFirst = <Row>(rows: Row[]) => [...rows].reverse()
const failedTurns = ({ turns }: Recorded) => newestFirst(turns.filter(turn => turn.status === 'failed'))

/**
 * Widths are shares of their sum, 18.3. On a page with 499 points between its margins, "When" gets
 * 499 × 3.8 / 18.3, about 104 points, of which 10 are the gap to the next column. Widening one
 * column narrows the others.
 */
const failureTable = ({ recorded, stages, availableAgents }: Figures): Table => ({
  heading: 'Failed runs',
  columns: [
    { title: 'When', width: 3.8 },
    { title: 'Stage', width: 4 },
    { title: 'Agent', width: 3 },
    { title: 'Error', width: 7.5 },
  ],
  rows: failedTurns(recorded).map(turn => [
    new Date(turn.finished_at),
    nameOfStage(turn.stage_number, stages),
    nameOfAgent(turn.agent, availableAgents),
    turn.error ?? 'It stopped without a message.',
  ]),
  empty: 'No agent run failed in this period.',
})

/**
 * A new kind of intervention has to be named here before the code compiles.
 */
const INTERVENTION_NAMES: Record<Recorded['interventions'][number]['kind'], string> = {
  retry: 'Started again',
  override: 'Skipped',
  answer: 'Answered a question',
  change_request: 'Asked for a change',
  message: 'Wrote a message',
}

/**
 * Takes `recorded.interventions`, the rows of this period, and not those of the period before,
 * which are read along with them for the comparison.
 */
const interventionTable = ({ recorded, stages }: Figures): Table => ({
  heading: 'What people did',
  columns: [
    { title: 'When', width: 3.8 },
    { title: 'Stage', width: 4 },
    { title: 'What', width: 4 },
    { title: 'Note', width: 6.5 },
  ],
  rows: newestFirst(recorded.interventions).map(each => [
    new Date(each.at),
    nameOfStage(each.stage_number, stages),
    INTERVENTION_NAMES[each.kind],
    each.note,
  ]),
  empty: 'Nobody had to step in during this period.',
})

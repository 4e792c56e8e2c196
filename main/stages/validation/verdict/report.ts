// Writes the validation's report in Markdown, for whoever approves the stage: what was checked on the test environment, and the
// results.

import { plural } from '../../../../common/amounts'
import type { Stage } from '../../../session/records'
import { literal, literalLine, table } from '../../common/markdown'
import { pad2 } from '../../common/record'
import { DIR, REPORT } from '../record/paths'
import type { RequirementCheck, ScenarioResult, Verdict } from '../records'

/**
 * The run's facts are added to the verdict, whose `summary` and `requirements` are printed as they
 * come: rendering decides nothing about them.
 */
export interface ReportInput extends Verdict {
  projectName: string
  stage: Pick<Stage, 'number' | 'name'>
  /** The run's number. */
  run: number
  /**
   * Null is printed as a dash. A known version still follows it in brackets.
   */
  target: string | null
  /** The version that was live there. */
  version: string | null
  /** The agent that has judged the requirements: "Claude Code" */
  agent: string
  /**
   * Null leaves out the brackets after the agent's name.
   */
  model: string | null
  scenarios: readonly ScenarioResult[]
  durationMs: number
}

/** Links in the report are relative to the stage's folder in the repository, where the report lies. */
export function renderReport(input: ReportInput): string {
  const { projectName, stage, run, agent, model, summary, scenarios, requirements } = input
  const verifier = model ? `${agent} (${literal(model)})` : agent
  // Each entry is a line or a finished block, and the empty strings become the blank lines that
  // keep Markdown blocks apart. Without a summary, its heading goes too. The Set keeps the order
  // in which features first appear, so scenarios of Shop, Cart, Shop give one Shop section with
  // two rows, then Cart.
  const lines = [
    `# ${REPORT} — ${heading(projectName)}`,
    '',
    `> Stage ${pad2(stage.number)} · ${literal(stage.name)} · run #${run}. Scenarios run by Plovin with Playwright against the test environment; requirements checked by ${verifier}.`,
    '',
    '## Result',
    '',
    ...resultLines(input),
    '',
    ...(summary ? [`## ${agent.split(' ')[0]}’s summary`, '', literalLine(summary), ''] : []),
    '## Requirements',
    '',
    table(REQUIREMENT_COLUMNS, requirements.map(requirementRow)),
    '',
    '## Scenarios',
    '',
    ...[...new Set(scenarios.map(({ feature }) => feature))].flatMap(feature =>
      featureLines(
        feature,
        scenarios.filter(each => each.feature === feature),
      ),
    ),
    '## Outputs',
    '',
    ...outputLines(scenarios),
  ]
  // Sections may end in blank lines, so these are cut and the file ends in exactly one newline.
  return `${lines.join('\n').trimEnd()}\n`
}

/**
 * `requirementRow` and `scenarioRow` fill their cells by position, so a column added or moved here
 * has to change there, too.
 */
const REQUIREMENT_COLUMNS = ['#', 'Requirement', 'Verified', 'Evidence', 'Note']
const SCENARIO_COLUMNS = ['ID', 'Scenario', 'Result', 'Duration', 'Screenshot']

/**
 * The Record type makes a new status a type error until it has a wording here. A scenario that is
 * still queued or running has no result to tell, so both read the same.
 */
const STATUS: Record<ScenarioResult['status'], string> = {
  passed: 'passed',
  flaky: 'flaky · passed on retry',
  failed: 'failed',
  queued: 'not run',
  running: 'not run',
}

/** Markdown takes "#" at the end of a heading for a part of its syntax, so it is escaped there. */
const heading = (text: string) => literal(text).replace(/#+$/, signs => signs.replaceAll('#', '\\#'))

/** "3.4 s", "42 s" */
const duration = (ms: number | null): string =>
  ms === null ? '—' : `${ms < 10_000 ? (ms / 1000).toFixed(1) : Math.round(ms / 1000)} s`

const inFolder = (path: string) => path.replace(`${DIR}/`, '')

function resultLines({ target, version, scenarios, requirements, durationMs }: ReportInput): string[] {
  const count = (status: ScenarioResult['status']) => scenarios.filter(each => each.status === status).length
  // Scenarios that weren't run appear only in the total. With three passed, one failed and one
  // queued, the line is "5 · 3 passed · 0 flaky · 1 failed".
  const counts = [
    `${scenarios.length}`,
    `${count('passed')} passed`,
    `${count('flaky')} flaky`,
    `${count('failed')} failed`,
  ]
  const versionNote = version ? ` (version ${literal(version)})` : ''
  return [
    `- **Target:** ${target ? literal(target) : '—'}${versionNote}`,
    `- **Scenarios:** ${counts.join(' · ')}`,
    `- **Requirements verified:** ${requirements.filter(({ verified }) => verified).length}/${requirements.length}`,
    `- **Duration:** ${duration(durationMs)}`,
  ]
}

/**
 * A requirement without evidence gets a dash, since joining an empty list gives an empty string. A
 * missing note leaves its cell empty.
 */
const requirementRow = ({ id, text, verified, evidence, note }: RequirementCheck): string[] => [
  literal(id),
  literal(text),
  verified ? 'yes' : '**no**',
  evidence.join(', ') || '—',
  literal(note ?? ''),
]

const scenarioRow = ({ key, name, status, durationMs, screenshot }: ScenarioResult): string[] => [
  key,
  literal(name),
  STATUS[status],
  duration(durationMs),
  screenshot ? `[${key}.png](${inFolder(screenshot)})` : '—',
]

function featureLines(feature: string, scenarios: readonly ScenarioResult[]): string[] {
  // A flaky scenario is listed although it passed in the end, because its error tells what went
  // wrong at first. A failed one without an error text appears only in the table.
  const failures = scenarios.flatMap(({ key, status, error, trace }) => {
    if (!error || status === 'passed') return []
    const traceNote = trace ? ` (trace: ${inFolder(trace)})` : ''
    return `- **${key}** ${status === 'flaky' ? 'failed first' : 'failed'}: ${literal(error)}${traceNote}`
  })
  return [
    `### ${literal(feature)} · ${plural(scenarios.length, 'scenario')}`,
    '',
    table(SCENARIO_COLUMNS, scenarios.map(scenarioRow)),
    ...(failures.length ? ['', ...failures] : []),
    '',
  ]
}

/**
 * The numbers come from the paths in the results, not from the folders: with three scenarios of
 * which one has no screenshot, the line says 2 PNG.
 */
const outputLines = (scenarios: readonly ScenarioResult[]): string[] => [
  `- \`screenshots/\` — ${scenarios.filter(({ screenshot }) => screenshot).length} PNG, one per scenario`,
  `- \`traces/\` — ${plural(scenarios.filter(({ trace }) => trace).length, 'trace')} (scenarios that failed at least once)`,
  '- `scenarios.json` — the plan the scenarios ran from',
]

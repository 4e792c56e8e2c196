// The check "Semgrep": looks for patterns of insecure and wrong code, by the project's own rules or else by Semgrep's default ones.

import { readFile, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { plural } from '../../../../common/amounts'
import { CHECKS } from '../../../../common/checks'
import { MISSING_RULE, SETUP_RULE } from '../../../../common/finding-rules'
import { OS } from '../../../core/platform'
import { firstLine, redact } from '../../../core/process'
import type { Found } from '../../common/records'
import type { CheckContext, CheckDefinition } from '../definition'
import { finding, setupFinding } from '../findings/finding'
import { pathMapperFor } from '../findings/source'
import { countBySeverity, tail } from '../findings/words'
import { configOf, report, singleFinding } from '../outcome'
import type { CheckOutcome, CheckOutput, Severity } from '../records'
import { findScanner, type Scan } from './docker/scanner'

/** Where Semgrep's container sees the checkout. */
const CONTAINER_ROOT = '/src'
/**
 * `mount` must be the same path that pathMapperFor gets, or the paths in a container's report
 * wouldn't lead back to the checkout.
 */
const SCANNER = {
  program: 'semgrep',
  image: 'semgrep/semgrep',
  mount: CONTAINER_ROOT,
  entry: ['semgrep'],
}
const REPORT = 'semgrep.json'
/**
 * In order of precedence: the first one that exists is used, and the others are ignored.
 */
const RULE_FILES = ['.semgrep.yml', '.semgrep.yaml', '.semgrep']
const DEFAULT_RULES = 'p/default'
const RULE_PAGES = 'https://semgrep.dev/r/'
/** How many rules get a link to their page. */
const MOST_LINKS = 6

export const semgrep: CheckDefinition = {
  key: 'semgrep',
  name: CHECKS.semgrep.name,
  toolId: 'semgrep',
  tool: () => 'Semgrep',
  run,
}

/**
 * Finds the rules and a way to run Semgrep, scans, and judges the report that the scan has
 * written. The cases are told apart in a fixed order: not installed, no readable report,
 * incomplete scan, no file scanned, and only then a real result. Only the last one sets
 * `hasLooked` to true here.
 */
async function run(context: CheckContext): Promise<CheckOutcome> {
  const { repo, reports, progress, log } = context
  const ruleFile = await findRuleFile(repo.root)
  const settings = [{ label: 'Rules', value: ruleFile ?? `${DEFAULT_RULES} (Semgrep Registry)` }]
  // The config is filled in further after the scan. If Semgrep can't be run at all, the outcome
  // has just the rules as its setting.
  const common = {
    tool: 'Semgrep',
    config: configOf(context, 'Semgrep', { settings }),
  }
  const scanner = await findScanner(context, SCANNER)
  if (scanner.label === null) return { ...common, ...notInstalled(scanner.hasDocker) }

  const reportFile = join(reports, REPORT)
  // The report is read whatever the exit code is, so one from an earlier run would pass for the
  // result of a scan that failed. `force` allows for there being none.
  await rm(reportFile, { recursive: true, force: true })
  progress('scanning')
  // The report's path is given as the scanner sees it. In the container that is below /src, while
  // `reportFile` is the same file as seen from here.
  const scan = await scanner.scan([
    'scan',
    '--config',
    ruleFile ?? DEFAULT_RULES,
    '--json',
    '--metrics',
    'off',
    '--disable-version-check',
    '--exclude',
    '.vask',
    '--exclude',
    'node_modules',
    '--timeout',
    '30',
    '--output',
    `${scanner.root}/${report(REPORT)}`,
    '.',
  ])
  const result = await readReport(reportFile)
  // The version is known only from the report, so without one the plain name stays.
  common.config.tool = result?.version ? `Semgrep ${result.version}` : 'Semgrep'
  common.config.version = result?.version ?? null
  common.config.command = scan.command
  common.config.files = ruleFile ? [ruleFile] : []
  common.config.settings = [
    ...settings,
    { label: 'Runs with', value: scanner.label },
    { label: 'Excluded', value: '.vask, node_modules, files in .semgrepignore / .gitignore' },
  ]
  // Without a report there are no statistics or links to show, so the outcome consists of the
  // failure alone.
  if (!result) return { ...common, ...couldntRun(scan, ruleFile !== null) }

  // The outcome only counts the errors. What they say is found in the log.
  for (const { message } of result.errors) log(firstLine(message ?? ''), 'warn')
  const pathIn = await pathMapperFor(repo.root, CONTAINER_ROOT)
  const findings = result.results.map(match => findingOf(match, pathIn(match.path)))
  const withReport = { ...common, output: outputOf(result), noun: 'Semgrep findings' }
  // A report can exist although the scan broke off. The failure then comes first and decides the
  // status, and the findings made until then are kept after it. A null exit code counts as
  // incomplete too.
  if (!COMPLETE_CODES.includes(scan.result.code)) {
    const failed = couldntRun(scan, ruleFile !== null)
    return { ...withReport, ...failed, findings: [...failed.findings, ...findings] }
  }
  const fileCount = result.scanned.length
  // Comes after the test of the exit code, so that a scan that broke off isn't blamed on ignored
  // files. If there are findings, they are reported even when the list of scanned files is empty.
  if (!findings.length && !fileCount) return { ...withReport, ...nothingScanned() }

  // An error may mean that a file wasn't read to its end.
  const errors = result.errors.length ? `, ${plural(result.errors.length, 'scan error')}` : ''
  // The status depends on the findings alone, and they ask for a review instead of failing the
  // check. One high finding and one error give "1 finding (1 high), 1 scan error".
  return {
    ...withReport,
    hasLooked: true,
    status: findings.length ? 'needs_review' : 'passed',
    summary: findings.length
      ? `${plural(findings.length, 'finding')} (${countBySeverity(findings)})${errors}`
      : `No findings in ${plural(fileCount, 'file')}${errors}`,
    findings,
  }
}

/** Exit codes of a complete scan: 0 without findings, 1 with some. */
const COMPLETE_CODES: readonly (number | null)[] = [0, 1]

/** The file or folder in the repository with rules of its own. Null: it has none. */
async function findRuleFile(root: string): Promise<string | null> {
  for (const name of RULE_FILES) {
    // A name that can't be looked up counts as absent, and the search goes on with the next.
    if (await stat(join(root, name)).catch(() => null)) return name
  }
  return null
}

// ── What isn't a result ──────────────────────────────────────────────────────────────────────────────────────────

type Verdict = Pick<CheckOutcome, 'hasLooked' | 'status' | 'summary' | 'findings'>

/**
 * The hint offers Docker only where `hasDocker` is true, as starting it is no help to those who
 * don't have it.
 */
function notInstalled(hasDocker: boolean): Verdict {
  const title = `Semgrep isn’t installed on ${OS.thisDevice}`
  const install =
    'Install it with `brew install semgrep` (or `pipx install semgrep`), then run the check again.'
  const orDocker = hasDocker ? ' Or start Docker: Plovin then runs the semgrep/semgrep image.' : ''
  return singleFinding(setupFinding('semgrep', title, install + orDocker), 'failed')
}

/** Without rules of its own, the repository can't be the reason, so no agent is asked to fix that. */
const couldntRun = ({ result, wasNotStarted }: Scan, hasOwnRules: boolean): Verdict =>
  singleFinding(
    finding({
      severity: 'high',
      title: 'Semgrep couldn’t run',
      rule: hasOwnRules && !wasNotStarted ? 'semgrep' : `${SETUP_RULE}.semgrep`,
      snippet: tail(redact(`${result.stderr}\n${result.stdout}`)),
      fixHint: 'The log has Semgrep’s own message (fetching p/default needs the network).',
    }),
    'failed',
  )

/**
 * Neither a pass nor a failure: no finding was made, but no file was looked at either.
 */
const nothingScanned = (): Verdict => ({
  hasLooked: false,
  status: 'needs_review',
  summary: 'Semgrep looked at no file',
  findings: [
    finding({
      severity: 'medium',
      title: 'Semgrep looks at no file of the product',
      // The repository lacks something that an agent can set up.
      rule: `${MISSING_RULE}.semgrep`,
      fixHint:
        'All files are ignored (.semgrepignore, .gitignore), or in languages that its rules don’t know.',
    }),
  ],
})

// ── The report ───────────────────────────────────────────────────────────────────────────────────────────────────

interface RuleMatch {
  /**
   * Also decides about the link to a rule's page, and serves as the title when the metadata has
   * none.
   */
  check_id: string
  path?: string
  start?: { line?: number }
  extra?: {
    severity?: string
    message?: string
    fix?: string
    lines?: string
    metadata?: { shortDescription?: string; vulnerability_class?: string[] }
  }
}

/**
 * What the check uses of Semgrep's JSON, with the gaps filled, so that the code above needn't test
 * for missing lists.
 */
interface Report {
  version: string | null
  results: RuleMatch[]
  errors: { message?: string }[]
  /** Paths of the files that were scanned. */
  scanned: string[]
}

async function readReport(file: string): Promise<Report | null> {
  try {
    const { version = null, results, errors = [], paths } = JSON.parse(await readFile(file, 'utf8'))
    // Only `results` is required. Without it the JSON isn't taken as a report, whereas missing
    // errors or paths become empty lists. A missing file and broken JSON end in null as well.
    return Array.isArray(results) ? { version, results, errors, scanned: paths?.scanned ?? [] } : null
  } catch {
    return null
  }
}

/**
 * The title is the short description, else the first vulnerability class, else one made from the
 * rule's name. The hint has the message and the suggested fix on lines of their own, and leaves
 * out whichever is missing.
 */
function findingOf({ check_id: rule, start, extra = {} }: RuleMatch, file: string | null): Found {
  const { severity, message, fix, lines, metadata = {} } = extra
  return finding({
    severity: severityOf(severity),
    title: metadata.shortDescription || metadata.vulnerability_class?.[0] || humanize(rule),
    file,
    line: start?.line,
    rule,
    // Without an account, Semgrep may put "requires login" in place of the code.
    ...(lines && !/requires login/i.test(lines) && { snippet: lines }),
    fixHint: [message?.trim(), fix && `Suggested fix: ${fix}`].filter(Boolean).join('\n'),
  })
}

const SEVERITY: Record<string, Severity> = {
  CRITICAL: 'critical',
  ERROR: 'high',
  HIGH: 'high',
  WARNING: 'medium',
  MEDIUM: 'medium',
  INFO: 'low',
  LOW: 'low',
}

/**
 * Upper and lower case don't matter: "error" is high. A missing or unknown severity is medium, so
 * the finding is neither lost nor overrated.
 */
const severityOf = (severity: string | undefined): Severity =>
  SEVERITY[severity?.toUpperCase() ?? ''] ?? 'medium'

/** "javascript.browser.eval-detected" is "Eval detected" */
function humanize(rule: string): string {
  // Only the part after the last dot counts. A name without dots is used whole: "no-eval" becomes
  // "No eval".
  const words = rule.split('.').at(-1)!.replace(/[-_]+/g, ' ').trim()
  return words.charAt(0).toUpperCase() + words.slice(1)
}

/**
 * The set keeps one entry per rule, so ten matches of the same rule take up one of the six links,
 * not all of them.
 */
function outputOf({ results, errors, scanned }: Report): CheckOutput {
  // Only rules of Semgrep's registry have a page. Their names have dots.
  const registryRules = new Set(results.map(({ check_id }) => check_id).filter(id => id.includes('.')))
  return {
    stats: [
      { label: 'Files scanned', value: String(scanned.length), tone: null },
      { label: 'Findings', value: String(results.length), tone: results.length ? 'warning' : 'success' },
      { label: 'Scan errors', value: String(errors.length), tone: errors.length ? 'warning' : null },
    ],
    files: [{ label: 'Semgrep report (JSON)', path: report(REPORT) }],
    links: [...registryRules].slice(0, MOST_LINKS).map(label => ({ label, url: `${RULE_PAGES}${label}` })),
  }
}

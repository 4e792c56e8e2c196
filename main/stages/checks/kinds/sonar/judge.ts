// Makes findings of SonarQube's results: a failed quality gate, issues of at least medium severity, and security hotspots to review.

import { plural } from '../../../../../common/amounts'
import type { Found } from '../../../common/records'
import { finding } from '../../findings/finding'
import { countBySeverity, rankOf } from '../../findings/words'
import type { CheckOutcome, CheckStat, Severity } from '../../records'
import type { Gate, Hotspot, Issue, Results } from './results'

/** Addresses of the project on SonarQube's website. */
export interface Pages {
  /** The project's key. SonarQube also puts it before the names of files. */
  key: string
  /**
   * The base of all links to SonarQube here. Paths with their own leading slash are put right
   * after it.
   */
  url: string
  dashboard: string
}

/**
 * `key` stays as it is because `fileOf` compares it with the names of components. Only in links is
 * it encoded: "acme:shop" becomes "acme%3Ashop".
 */
export const pagesOf = (url: string, key: string): Pages => ({
  key,
  url,
  dashboard: `${url}/dashboard?id=${encodeURIComponent(key)}`,
})

/** Newer versions of SonarQube rate the impacts of an issue. */
const IMPACT: Record<string, Severity> = {
  BLOCKER: 'critical',
  HIGH: 'high',
  MEDIUM: 'medium',
  LOW: 'low',
  INFO: 'info',
}
/** Older versions rate the issue itself. */
const SEVERITY: Record<string, Severity> = {
  BLOCKER: 'critical',
  CRITICAL: 'high',
  MAJOR: 'medium',
  MINOR: 'low',
  INFO: 'info',
}
/**
 * A type that isn't listed, or none at all, is shown as "Issue" by `ofIssue`.
 */
const TYPE_LABEL: Record<string, string> = {
  BUG: 'Bug',
  VULNERABILITY: 'Vulnerability',
  CODE_SMELL: 'Code smell',
}
/** How likely it is that a hotspot is a vulnerability. */
const PROBABILITY: Record<string, Severity> = { HIGH: 'high', LOW: 'low' }
/**
 * The words go into the summary and the tone into the stats. Any other status reads "No quality
 * gate" and has no tone.
 */
const GATE: Record<string, [words: string, tone: CheckStat['tone']]> = {
  OK: ['Quality gate passed', 'success'],
  ERROR: ['Quality gate failed', 'danger'],
  WARN: ['Quality gate warned', 'warning'],
}

/**
 * Impacts win over the issue's own severity, even when that is graver: an impact of LOW with the
 * severity CRITICAL gives "low". The severity counts only when no impact has a known rating.
 */
export function severityOf({ impacts = [], severity = '' }: Pick<Issue, 'impacts' | 'severity'>): Severity {
  // An unknown rating becomes an empty array, which `flatMap` drops, so HIGH beside an unknown one
  // leaves just "high".
  const ratings = impacts.flatMap(impact => IMPACT[impact.severity.toUpperCase()] ?? [])
  // Relies on `rankOf` giving graver severities smaller numbers. The sort changes only the new
  // array and not the issue.
  const [worst] = ratings.sort((one, other) => rankOf({ severity: one }) - rankOf({ severity: other }))
  // A rating that neither table knows ends as "medium", so the issue is listed and not counted
  // among the minor ones.
  return worst ?? SEVERITY[severity.toUpperCase()] ?? 'medium'
}

export function judgeResults(
  results: Results,
  pages: Pages,
): Pick<CheckOutcome, 'status' | 'summary' | 'findings' | 'noun'> & { stats: CheckStat[] } {
  const { gate, issues, total, hotspots } = results
  const graded = issues.map(issue => ({ issue, severity: severityOf(issue) }))
  const serious = graded.filter(({ severity }) => severity !== 'low' && severity !== 'info')
  const minor = graded.length - serious.length
  const details = [
    ...serious.map(({ issue, severity }) => ofIssue(issue, severity, pages)),
    ...hotspots.map(hotspot => ofHotspot(hotspot, pages)),
  ]
  // Only so many issues are read. When all of those are minor, the others may still be serious.
  if (!details.length && total > issues.length) details.push(unreadIssues(total - issues.length, pages))
  // The gate comes first but stays out of `details`, so the counts in the summary cover only
  // issues and hotspots. With 500 minor issues read of 620 and no hotspots, `details` holds one
  // finding about the other 120.
  const findings = gate.status === 'ERROR' ? [ofGate(gate, pages), ...details] : details
  // Zero counts are falsy and get filtered out below, so a clean result reads just "Quality gate
  // passed".
  const summary = [
    GATE[gate.status]?.[0] ?? 'No quality gate',
    details.length && `${plural(details.length, 'finding')} (${countBySeverity(details)})`,
    minor && `${plural(minor, 'minor issue')} not listed`,
  ]
  // Only findings keep the check from passing. Five minor issues, all of them read, with a passed
  // gate still give "passed", and the summary mentions them.
  return {
    status: findings.length ? 'needs_review' : 'passed',
    summary: summary.filter(Boolean).join(' · '),
    findings,
    noun: 'SonarQube issues',
    stats: statsOf(results),
  }
}

const ofGate = ({ conditions = [] }: Gate, { dashboard }: Pages): Found =>
  finding({
    severity: 'high',
    title: 'The quality gate failed',
    rule: 'sonar.quality-gate',
    snippet: conditions
      .filter(({ status }) => status === 'ERROR')
      .map(({ metricKey, actualValue, comparator, errorThreshold }) => {
        // The comparator says when a condition fails, so the bound is its opposite. LT with 80
        // fails below 80: a coverage of 62.5 gives "coverage: 62.5 (must be at least 80)".
        const bound = comparator === 'LT' ? 'at least' : 'at most'
        return `${metricKey}: ${actualValue} (must be ${bound} ${errorThreshold})`
      })
      .join('\n'),
    fixHint: `Fix the conditions above, or review them in SonarQube: ${dashboard}`,
  })

/** "acme_shop:src/pay.ts" is "src/pay.ts". The project's key before the colon may have colons itself. */
function fileOf(component: string, { key }: Pages): string | null {
  // With the key "acme:shop", "acme:shop:src/pay.ts" is cut at index 9, which gives "src/pay.ts";
  // the first colon would leave "shop:src/pay.ts". That colon is only the fallback for components
  // under another key.
  const start = component.startsWith(`${key}:`) ? key.length : component.indexOf(':')
  // A component without a colon names no file, so the finding has none.
  return start < 0 ? null : component.slice(start + 1)
}

function ofIssue(issue: Issue, severity: Severity, pages: Pages): Found {
  const { key, component, line, rule, message, type = '' } = issue
  const page = `${pages.url}/project/issues?id=${encodeURIComponent(pages.key)}&open=${key}`
  const fixHint = `${TYPE_LABEL[type] ?? 'Issue'} · ${page}`
  return finding({ severity, title: message, file: fileOf(component, pages), line, rule, fixHint })
}

/**
 * A missing probability and MEDIUM both end as "medium", since the table lists only HIGH and LOW.
 */
function ofHotspot(hotspot: Hotspot, pages: Pages): Found {
  const { key, component, line, message, ruleKey, securityCategory, vulnerabilityProbability } = hotspot
  // Turns a category such as "sql-injection" into " (sql injection)", with its leading space, so
  // nothing is left over when there is none.
  const category = securityCategory ? ` (${securityCategory.replaceAll('-', ' ')})` : ''
  const page = `${pages.url}/security_hotspots?id=${encodeURIComponent(pages.key)}&hotspots=${key}`
  return finding({
    severity: PROBABILITY[vulnerabilityProbability?.toUpperCase() ?? ''] ?? 'medium',
    title: message,
    file: fileOf(component, pages),
    line,
    rule: ruleKey || 'sonar.hotspot',
    fixHint: `Security hotspot${category}: review it in SonarQube — ${page}`,
  })
}

/**
 * Used only when nothing else is listed. Its severity is "medium" because nobody has graded these
 * issues yet.
 */
const unreadIssues = (count: number, { dashboard }: Pages): Found =>
  finding({
    severity: 'medium',
    title: `${plural(count, 'more open issue')} in SonarQube`,
    rule: 'sonar.more',
    fixHint: `Too many to be read here. Look through them in SonarQube: ${dashboard}`,
  })

/** The measures that are shown. */
const MEASURED: readonly [metric: string, label: string, unit?: string][] = [
  ['bugs', 'Bugs'],
  ['vulnerabilities', 'Vulnerabilities'],
  ['code_smells', 'Code smells'],
  ['coverage', 'Coverage', '%'],
  ['duplicated_lines_density', 'Duplication', '%'],
  ['ncloc', 'Lines of code'],
]

/**
 * A measure is left out only when it is undefined, so a value of 0 still shows. The open issues
 * are SonarQube's total, which can be more than were read.
 */
const statsOf = ({ gate, total, hotspots, measures }: Results): CheckStat[] => [
  { label: 'Quality gate', value: gate.status, tone: GATE[gate.status]?.[1] ?? null },
  { label: 'Open issues', value: String(total), tone: null },
  { label: 'Hotspots to review', value: String(hotspots.length), tone: hotspots.length ? 'warning' : null },
  ...MEASURED.flatMap(([metric, label, unit = '']) =>
    measures[metric] === undefined ? [] : [{ label, value: `${measures[metric]}${unit}`, tone: null }],
  ),
]

// Reads SonarQube's results: the quality gate, issues, security hotspots and measures. When one of them is missing, none counts, since that
// one might have the worst findings.

import type { ScannerAccess } from '../../../../connectors'
import { type Parameters, sonar, withRetries } from './client'
import type { SonarProject } from './project'

/** How many pages of issues are read. */
const PAGES = 5
const PAGE_SIZE = 100
const MEASURES = 'ncloc,bugs,vulnerabilities,code_smells,coverage,duplicated_lines_density'

/** One condition of a quality gate, as "coverage must be at least 80". */
interface Condition {
  status: string
  metricKey: string
  comparator: string
  errorThreshold?: string
  actualValue?: string
}

export interface Gate {
  /** "OK", "ERROR", "WARN"; "NONE" where the project has no gate. */
  status: string
  conditions?: Condition[]
}

export interface Issue {
  key: string
  /** "acme_shop:src/pay.ts" */
  component: string
  line?: number
  rule: string
  message: string
  type?: string
  severity?: string
  impacts?: { severity: string }[]
}

export interface Hotspot {
  key: string
  component: string
  line?: number
  message: string
  ruleKey?: string
  securityCategory?: string
  vulnerabilityProbability?: string
}

interface Measure {
  metric: string
  value: string
}

export interface Results {
  gate: Gate
  issues: Issue[]
  /** All open issues, also those that weren't read. */
  total: number
  hotspots: Hotspot[]
  measures: Record<string, string>
}

/** Throws when one of the answers is missing. `analysisId`: whose quality gate is read. Null: that of the newest analysis. */
export async function readResults(
  access: ScannerAccess,
  { key, organization }: SonarProject,
  analysisId: string | null,
  signal: AbortSignal,
): Promise<Results> {
  const ask = <T extends object>(path: string, parameters: Parameters) =>
    withRetries(signal, () => sonar<T>(access, 'GET', path, parameters, signal))
  const subject = analysisId ? { analysisId } : { projectKey: key, organization }
  const { projectStatus: gate } = await ask<{ projectStatus: Gate }>(
    '/api/qualitygates/project_status',
    subject,
  )
  if (!gate?.status) throw new Error('It doesn’t say whether the quality gate has passed.')

  const issues: Issue[] = []
  let total = 0
  for (let page = 1; page <= PAGES; page++) {
    const answer = await ask<{ total: number; issues: Issue[] }>('/api/issues/search', {
      componentKeys: key,
      resolved: 'false',
      organization,
      ps: String(PAGE_SIZE),
      p: String(page),
    })
    if (!answer.issues) throw new Error('It doesn’t list the issues.')
    issues.push(...answer.issues)
    total = answer.total || issues.length
    if (!answer.issues.length || issues.length >= total) break
  }

  const toReview = { projectKey: key, status: 'TO_REVIEW', ps: String(PAGE_SIZE), organization }
  const { hotspots } = await ask<{ hotspots: Hotspot[] }>('/api/hotspots/search', toReview)
  if (!hotspots) throw new Error('It doesn’t list the security hotspots.')

  const measured = { component: key, metricKeys: MEASURES, organization }
  const { component } = await ask<{ component: { measures: Measure[] } }>('/api/measures/component', measured)
  if (!component?.measures) throw new Error('It doesn’t say how much code it has analysed.')
  return {
    gate,
    issues,
    total,
    hotspots,
    measures: Object.fromEntries(component.measures.map(({ metric, value }) => [metric, value])),
  }
}

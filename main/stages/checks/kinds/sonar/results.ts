// What SonarQube says of the analysed code. All of it has to be answered: what isn't known may be the worst.

import type { ScannerAccess } from '../../../../connectors'
import { askSonar, type Parameters, withRetries } from './client'
import type { SonarProject } from './project'

const PAGES = 5
const PAGE_SIZE = 100
const MEASURES = 'ncloc,bugs,vulnerabilities,code_smells,coverage,duplicated_lines_density'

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

/** Throws when one of the answers is missing. */
export async function readResults(
  access: ScannerAccess,
  { key, organization }: SonarProject,
  analysisId: string | null,
  signal: AbortSignal,
): Promise<Results> {
  const ask = <T extends object>(path: string, parameters: Parameters) =>
    withRetries(signal, () => askSonar<T>(access, 'GET', path, parameters, signal))
  const of = analysisId ? { analysisId } : { projectKey: key, organization }
  const { projectStatus: gate } = await ask<{ projectStatus: Gate }>('/api/qualitygates/project_status', of)
  if (!gate?.status) throw new Error('It doesn’t say whether the quality gate has passed.')

  const issues: Issue[] = []
  let total = 0
  for (let page = 1; page <= PAGES; page++) {
    const found = await ask<{ total: number; issues: Issue[] }>('/api/issues/search', {
      componentKeys: key,
      resolved: 'false',
      organization,
      ps: String(PAGE_SIZE),
      p: String(page),
    })
    if (!found.issues) throw new Error('It doesn’t list the issues.')
    issues.push(...found.issues)
    total = found.total || issues.length
    if (!found.issues.length || issues.length >= total) break
  }

  const toReview = { projectKey: key, status: 'TO_REVIEW', ps: String(PAGE_SIZE), organization }
  const { hotspots } = await ask<{ hotspots: Hotspot[] }>('/api/hotspots/search', toReview)
  if (!hotspots) throw new Error('It doesn’t list the security hotspots.')

  const about = { component: key, metricKeys: MEASURES, organization }
  const { component } = await ask<{ component: { measures: Measure[] } }>('/api/measures/component', about)
  if (!component?.measures) throw new Error('It doesn’t say how much code it has analysed.')
  return {
    gate,
    issues,
    total,
    hotspots,
    measures: Object.fromEntries(component.measures.map(({ metric, value }) => [metric, value])),
  }
}

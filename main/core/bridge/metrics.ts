// What the agents cost and how long the stages took, and the reports made of it.

import type { MetricsQuery, ReportRequest } from '../../pipeline/metrics/query'
import type { AgentMetrics, MetricsReport } from '../../pipeline/records'
import type { Result } from '../result'

export const MetricsChannels = {
  get: 'metrics:get',
  listReports: 'metrics:list-reports',
  generateReport: 'metrics:generate-report',
  downloadReport: 'metrics:download-report',
  exportCsv: 'metrics:export-csv',
  activity: 'metrics:activity',
} as const

export interface MetricsRequests {
  'metrics:get': (projectId: string, query?: Partial<MetricsQuery>) => Result<AgentMetrics>
  'metrics:list-reports': (projectId: string) => Result<MetricsReport[]>
  'metrics:generate-report': (
    projectId: string,
    input: Partial<ReportRequest>,
  ) => Result<{ report: MetricsReport; saved: string | null }>
  'metrics:download-report': (projectId: string, reportId: string) => Result<string | null>
  'metrics:export-csv': (projectId: string, query?: Partial<MetricsQuery>) => Result<string | null>
}

export interface MetricsOneWay {
  'metrics:activity': (
    projectId: string,
    stageNumber: number,
    seconds: number,
    workspaceId: string | null,
  ) => void
}

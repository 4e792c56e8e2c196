// What the agents cost and how long the stages took, and the reports made of it.

import type { MetricsQuery, ReportRequest } from '../../pipeline/metrics/query'
import type { AgentMetrics, MetricsReport } from '../../pipeline/records'
import type { Result } from '../result'
import { ask, channels, tell } from './operations'

export const MetricsChannels = channels('metrics:', {
  get: ask<(projectId: string, query?: Partial<MetricsQuery>) => Result<AgentMetrics>>(),
  listReports: ask<(projectId: string) => Result<MetricsReport[]>>(),
  /** `saved`: the path of the report's file. Null: there is none yet, it couldn't be made, or the user has closed the dialog that asks where to save it. */
  generateReport:
    ask<
      (
        projectId: string,
        input: Partial<ReportRequest>,
      ) => Result<{ report: MetricsReport; saved: string | null }>
    >(),
  downloadReport: ask<(projectId: string, reportId: string) => Result<string | null>>(),
  exportCsv: ask<(projectId: string, query?: Partial<MetricsQuery>) => Result<string | null>>(),
  /** The user has spent so many more seconds on the stage. */
  activity:
    tell<(projectId: string, stageNumber: number, seconds: number, workspaceId: string | null) => void>(),
})

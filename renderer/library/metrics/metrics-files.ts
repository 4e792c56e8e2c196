/** Saves the metrics as files: as a table for spreadsheets, and as reports. */
import { useState } from 'react'
import type { Result } from '../../../main/core/result'
import type { MetricsPeriod, MetricsReport } from '../../../main/pipeline/records'
import { NEEDS_CONNECTION, useConnectivity, useLater, useSaving } from '../../ui/data'
import type { ReportActions } from './reports/report-item'

/** The metrics are loaded again so long after a report was queued. By then, it is mostly ready. */
const REPORT_RECHECK_MS = 8000

const SAVE_FAILURE = 'Couldn’t save the file.'

interface MetricsFilesOptions {
  projectId: string
  period: MetricsPeriod
  agent: string | null
  /** Loads the metrics again, with their list of reports. */
  reload: () => void
}

export function useMetricsFiles({ projectId, period, agent, reload }: MetricsFilesOptions) {
  const { busy, notice, setNotice, save } = useSaving<string>()
  const { online } = useConnectivity()
  const [queuedCount, setQueuedCount] = useState(0)
  useLater(queuedCount, REPORT_RECHECK_MS, reload)
  const bridge = () => window.plovin!.metrics

  const exportCsv = () =>
    save('csv', () => bridge().exportCsv(projectId, { period, agent }), {
      saved: path => `Exported the metrics to ${path}`,
      failed: SAVE_FAILURE,
    })

  async function generate() {
    // `save` only passes on where the file is, so the report itself is kept here.
    const generated: { report?: MetricsReport } = {}
    async function request(): Promise<Result<string | null>> {
      const input = { kind: 'performance', format: 'pdf', period, agent } as const
      const answer = await bridge().generateReport(projectId, input)
      if (!answer.ok) return answer
      generated.report = answer.data.report
      return { ok: true, data: answer.data.saved }
    }
    const answer = await save('generate', request, {
      saved: path => `Saved ${generated.report?.title} to ${path}`,
      failed: 'Couldn’t generate the report.',
    })

    // A report that only couldn't be saved exists all the same, and can be downloaded from the list.
    if (answer.ok || answer.error.code === 'save_failed') reload()
    if (!answer.ok || answer.data) return

    if (generated.report?.status === 'failed') {
      setNotice({ tone: 'danger', text: 'The report couldn’t be generated.' })
    } else if (generated.report?.status === 'queued') {
      setNotice({
        tone: 'success',
        text: 'Generating the report. It shows up under Reports when it’s ready.',
      })
      setQueuedCount(count => count + 1)
    }
  }

  const reports: ReportActions = {
    busy,
    disabled: online ? null : NEEDS_CONNECTION,
    download: ({ id, title }) =>
      void save(id, () => bridge().downloadReport(projectId, id), {
        saved: path => `Saved ${title} to ${path}`,
        failed: SAVE_FAILURE,
      }),
  }
  return { busy, notice, setNotice, exportCsv, generate, reports }
}

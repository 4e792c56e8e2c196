/** What the metrics can be taken along as: a table for spreadsheets, and reports. */
import { useState } from 'react'
import type { Result } from '../../../main/core/result'
import type { MetricsPeriod, MetricsReport } from '../../../main/pipeline/records'
import { NEEDS_CONNECTION, useConnectivity, useLater, useSaving } from '../../ui/data'
import type { ReportActions } from './reports/report-item'

/** A report that is queued is mostly done by then. */
const REPORT_RECHECK_MS = 8000

const FAILED = 'Couldn’t save the file.'

interface Shown {
  projectId: string
  period: MetricsPeriod
  agent: string | null
  reload: () => void
}

export function useMetricsFiles({ projectId, period, agent, reload }: Shown) {
  const { busy, notice, setNotice, save } = useSaving<string>()
  const { online } = useConnectivity()
  const [asked, setAsked] = useState(0)
  useLater(asked, REPORT_RECHECK_MS, reload)
  const bridge = () => window.plovin!.metrics

  const exportCsv = () =>
    save('csv', () => bridge().exportCsv(projectId, { period, agent }), {
      saved: path => `Exported the metrics to ${path}`,
      failed: FAILED,
    })

  async function generate() {
    const made: { report?: MetricsReport } = {}
    async function request(): Promise<Result<string | null>> {
      const wanted = { kind: 'performance', format: 'pdf', period, agent } as const
      const answer = await bridge().generateReport(projectId, wanted)
      if (!answer.ok) return answer
      made.report = answer.data.report
      return { ok: true, data: answer.data.saved }
    }
    const answer = await save('generate', request, {
      saved: path => `Saved ${made.report?.title} to ${path}`,
      failed: 'Couldn’t generate the report.',
    })
    // One that only couldn't be saved exists all the same, and can be downloaded from the list.
    if (answer.ok || answer.error.code === 'save_failed') reload()
    if (!answer.ok || answer.data) return
    if (made.report?.status === 'failed') {
      setNotice({ tone: 'danger', text: 'The report couldn’t be generated.' })
    } else if (made.report?.status === 'queued') {
      setNotice({
        tone: 'success',
        text: 'Generating the report. It shows up under Reports when it’s ready.',
      })
      setAsked(last => last + 1)
    }
  }

  const reports: ReportActions = {
    busy,
    disabled: online ? null : NEEDS_CONNECTION,
    download: ({ id, title }) =>
      void save(id, () => bridge().downloadReport(projectId, id), {
        saved: path => `Saved ${title} to ${path}`,
        failed: FAILED,
      }),
  }
  return { busy, notice, setNotice, exportCsv, generate, reports }
}

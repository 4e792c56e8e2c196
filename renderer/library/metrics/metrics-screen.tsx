/** How the agents behind the selected project’s stages did in a period, what that cost, and the reports made of it. */
import { ChartColumn, Download, FileChartColumn, TriangleAlert } from 'lucide-react'
import { useState } from 'react'
import { METRICS_PERIODS, USUAL_PERIOD } from '../../../common/metrics'
import { NoProjectSelected } from '../../projects/pipeline/no-project/no-project-selected'
import { useProject, useRemembered } from '../../ui/data'
import { Page } from '../../ui/frame/page'
import { Button, EmptyState, InlineAlert, Loading, PageHeader, SegmentedControl, Toast } from '../../ui/kit'
import { OnlineButton, type SelectedProject, useSelectedProject } from '../../ui/session'
import { AgentPicker } from './agents/agent-picker'
import { AgentsTable } from './agents/agents-table'
import { DeliveryCard } from './cards/delivery-card'
import { KpiStrip } from './cards/kpi-strip'
import { RunsChart } from './cards/runs-chart'
import { StageSuccess } from './cards/stage-success'
import { emptyMetrics, useMetrics } from './metrics-data'
import { useMetricsFiles } from './metrics-files'
import styles from './metrics-screen.module.css'
import { AllReportsDialog } from './reports/all-reports-dialog'
import { ReportsCard } from './reports/reports-card'

const NAME = 'Diviz Uzaduza'
const UNSUPPORTED_NOTE = 'The Pipeline API doesn’t serve diviz uzaduza yet.'
/**
 * The short value, such as "14d", is its own label.
 */
const PERIODS = METRICS_PERIODS.map(value => ({ value, label: value }))

/**
 * The key mounts `ProjectMetrics` anew for each project. Without it, the chosen agent, a notice or
 * an open list of reports would carry over from one project to the next.
 */
export function AgentMetricsScreen() {
  const { selected } = useSelectedProject()
  return selected ? (
    <ProjectMetrics key={selected.id} selected={selected} />
  ) : (
    <NoProjectSelected
      section={NAME}
      note="Pick a project from the switcher in the sidebar to see how the agents behind its stages are performing."
    />
  )
}

/**
 * The period and agent chosen here go to `useMetrics` for the figures and to `useMetricsFiles` for
 * the exports, so both work on the same choice.
 */
function ProjectMetrics({ selected }: { selected: SelectedProject }) {
  const { id: projectId } = selected
  // Gives the name and the stages. Until it is loaded, the name of the selection stands in and
  // there are no stages.
  const project = useProject(projectId)
  // The last choice, which counts for all projects.
  const [rememberedPeriod, setPeriod] = useRemembered('plovin:metrics-period')
  // What was remembered may be missing or no longer on offer. Only a listed period gets through;
  // anything else becomes the usual one.
  const period = METRICS_PERIODS.find(option => option === rememberedPeriod) ?? USUAL_PERIOD
  // Null stands for all agents. Unlike the period, this isn't remembered.
  const [agent, setAgent] = useState<string | null>(null)
  // While `current` is still loading, `shown` has the figures of the period and agent before.
  const { current, shown, busy, error, reload } = useMetrics(projectId, period, agent)
  // Takes `reload` because a new report only appears in the list once the metrics are loaded
  // again.
  const files = useMetricsFiles({ projectId, period, agent, reload })
  const [isReportListOpen, setReportListOpen] = useState(false)

  // Compared with false on purpose: while nothing is loaded, `shown` has no answer yet, and that
  // must not count as unsupported.
  const isUnsupported = shown?.supported === false
  // There is an object in every case, so the cards need no checks of their own. An unsupported
  // service gets empty metrics, with the project's stages still listed by name.
  const metrics = shown?.supported ? shown.metrics : emptyMetrics(period, project.data?.stages ?? [])

  const loadingNote = current ? undefined : 'The metrics are still loading.'
  // The lasting reason goes before the passing one. Undefined means that the buttons may be used.
  const disabledReason = isUnsupported ? UNSUPPORTED_NOTE : loadingNote
  // The key has to be the one that `useMetricsFiles` passes to `save`, "csv" or "generate". With
  // another, the button would never show that it is busy.
  const buttonState = (key: string) => ({
    loading: files.busy === key,
    disabled: disabledReason !== undefined,
    title: disabledReason,
  })

  // The cards get `metrics.period`, not the chosen `period`: after a switch from 14d to 7d, the
  // old figures keep their 14d label until the new ones arrive. The picker gets no list before the
  // first load, which differs from an empty list. The dialog and the toast sit outside the cards,
  // so they survive when the cards give way to an error.
  return (
    <Page
      crumbs={[{ label: project.data?.name ?? selected.name, to: '/pipeline' }, { label: NAME }]}
      actions={
        <>
          <OnlineButton icon={Download} {...buttonState('csv')} onClick={files.exportCsv}>
            Export CSV
          </OnlineButton>
          <OnlineButton
            variant="primary"
            icon={FileChartColumn}
            {...buttonState('generate')}
            onClick={files.generate}
          >
            Generate report
          </OnlineButton>
        </>
      }
    >
      <PageHeader
        title={NAME}
        subtitle="How the agents behind each stage are performing: throughput, reliability, speed and spend."
        aside={
          <>
            {shown && busy && <Loading aria-label="Refreshing" className={styles.refreshing} />}
            <AgentPicker
              value={agent}
              agents={shown && metrics.availableAgents}
              disabled={isUnsupported}
              onChange={setAgent}
            />
            <SegmentedControl label="Period" options={PERIODS} value={period} onChange={setPeriod} />
          </>
        }
      />
      {shown ? (
        <div className={styles.cards}>
          {isUnsupported && (
            <InlineAlert tone="info" icon={ChartColumn} title="Diviz uzaduza aren’t available yet">
              {UNSUPPORTED_NOTE} This page fills in once it does.
            </InlineAlert>
          )}
          <KpiStrip kpis={metrics.kpis} period={metrics.period} />
          <div className={styles.pair}>
            <RunsChart runs={metrics.runs} period={metrics.period} timeZone={metrics.timeZone} />
            <StageSuccess stages={metrics.stages} />
          </div>
          <DeliveryCard delivery={metrics.delivery} />
          <AgentsTable agents={metrics.agents} period={metrics.period} />
          <ReportsCard
            reports={metrics.reports}
            actions={files.reports}
            onViewAll={isUnsupported ? undefined : () => setReportListOpen(true)}
          />
        </div>
      ) : (
        <NoMetrics projectName={selected.name} error={error} onRetry={reload} />
      )}
      {isReportListOpen && (
        <AllReportsDialog
          projectId={projectId}
          actions={files.reports}
          onClose={() => setReportListOpen(false)}
        />
      )}
      {files.notice && (
        <Toast tone={files.notice.tone} onClose={() => files.setNotice(null)}>
          {files.notice.text}
        </Toast>
      )}
    </Page>
  )
}

interface NoMetricsProps {
  projectName: string
  /** Null while the metrics are loading. */
  error: string | null
  /**
   * Gets the `reload` of `useMetrics`, which asks for the same period and agent again.
   */
  onRetry: () => void
}

/**
 * Stands in for all cards while there are no figures to show. The header stays above it, so
 * another period or agent can still be chosen after a failure.
 */
function NoMetrics({ projectName, error, onRetry }: NoMetricsProps) {
  if (!error) return <Loading className={styles.middle}>Loading diviz uzaduza…</Loading>
  return (
    <EmptyState
      icon={TriangleAlert}
      title={`Couldn’t load the diviz uzaduza of ${projectName}`}
      description={error}
      actions={
        <Button variant="primary" onClick={onRetry}>
          Try again
        </Button>
      }
      className={styles.middle}
    />
  )
}

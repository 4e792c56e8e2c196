/** The tools that stages call: all of them in one table, and the chosen one’s details beside it. */
import { Activity, ArrowLeft, Plug, TriangleAlert } from 'lucide-react'
import { useCallback, useEffect, useEffectEvent, useState } from 'react'
import { useNavigate, useSearchParams } from 'react-router'
import { needsAttention } from '../../common/tools'
import type { ListedIntegration } from '../../main/integrations/records'
import { stageTools } from '../projects/pipeline/stages/rules'
import { toolsOf } from '../projects/pipeline/stages/tool-statuses'
import { useApi, useProject } from '../ui/data'
import { pad2 } from '../ui/format'
import { Page } from '../ui/frame/page'
import { Button, EmptyState, InlineAlert, Loading, PageHeader, reveal, SegmentedControl } from '../ui/kit'
import { useSelectedProject, useWorkspace } from '../ui/session'
import {
  catalogTool,
  groupRows,
  type IntegrationRow,
  mergeIntegrations,
  notifyIntegrationsChanged,
  orderRows,
  useWayBack,
} from './catalog'
import { ConnectToolMenu } from './connect-tool-menu'
import { useTests } from './connection-tests'
import { IntegrationDrawer } from './drawer/integration-drawer'
import styles from './integrations-screen.module.css'
import { IntegrationsTable } from './table/integrations-table'

type Filter = 'all' | 'connected' | 'attention'

const FILTERS: { value: Filter; label: string; shows: (row: IntegrationRow) => boolean }[] = [
  { value: 'all', label: 'All', shows: () => true },
  { value: 'connected', label: 'Connected', shows: row => row.status === 'connected' },
  { value: 'attention', label: 'Needs attention', shows: row => needsAttention(row.status) },
]

export function IntegrationsScreen() {
  const back = useWayBack()
  const navigate = useNavigate()
  const { data, loading, error, reload } = useApi('integrations.list', () =>
    window.plovin!.integrations.list(),
  )
  const rows = useCallingStages(data ?? [])
  const changed = useCallback(() => {
    reload()
    notifyIntegrationsChanged()
  }, [reload])
  const { testing, testingAll, notice, dismiss, testOne, testAll } = useTests(rows, changed)

  const [filter, setFilter] = useState<Filter>('all')
  const [selected, setSelected] = useState<string | null>(null)
  // A refresh that fails takes nothing away: somebody may be in the middle of setting a tool up.
  const there = data !== null
  useLinkedTool(there, toolId => {
    setFilter('all')
    setSelected(toolId)
  })
  const { shows } = FILTERS.find(({ value }) => value === filter)!
  const open = there && rows.find(row => row.toolId === selected)

  return (
    <Page
      crumbs={[useOwner(), { label: 'Integrations' }]}
      actions={
        <>
          {back && (
            <Button icon={ArrowLeft} onClick={() => navigate(back.path)}>
              Back to stage {pad2(back.stage)}
            </Button>
          )}
          <Button icon={Activity} loading={testingAll} disabled={!there} onClick={testAll}>
            Test all connections
          </Button>
          <ConnectToolMenu rows={there ? rows : null} leads={!open} onPick={setSelected} />
        </>
      }
      aside={
        open ? (
          <IntegrationDrawer
            key={open.toolId}
            row={open}
            onChanged={changed}
            onClose={() => {
              setSelected(null)
              rowOf(open.toolId)?.querySelector('button')?.focus()
            }}
          />
        ) : null
      }
    >
      <PageHeader
        title="Integrations"
        subtitle="Tools the pipeline calls at each stage. A stage cannot start while one of its tools needs attention."
        aside={
          <SegmentedControl
            label="Filter tools"
            value={filter}
            onChange={setFilter}
            options={FILTERS.map(({ value, label, shows }) => ({
              value,
              label,
              count: there ? rows.filter(shows).length : undefined,
            }))}
          />
        }
      />
      {notice && (
        <InlineAlert
          // The user has scrolled down to the tools.
          ref={reveal}
          tone={notice.ok ? 'success' : 'warning'}
          title={notice.title}
          onDismiss={dismiss}
        >
          {notice.text}
        </InlineAlert>
      )}
      {there && error && (
        <InlineAlert
          tone="warning"
          title="Couldn’t refresh the integrations"
          actions={
            <Button size="sm" onClick={reload}>
              Try again
            </Button>
          }
        >
          {error}
        </InlineAlert>
      )}
      {loading ? (
        <Loading className={styles.middle}>Loading integrations…</Loading>
      ) : !there ? (
        <EmptyState
          icon={TriangleAlert}
          title="Couldn’t load integrations"
          description={error}
          actions={
            <Button icon={Plug} onClick={reload}>
              Try again
            </Button>
          }
          className={styles.middle}
        />
      ) : (
        <IntegrationsTable
          groups={groupRows(rows, shows)}
          selected={selected}
          testing={testing}
          onSelect={toolId => setSelected(selected === toolId ? null : toolId)}
          onTest={testOne}
          empty={filter === 'connected' ? 'No tools are connected yet.' : 'Nothing needs attention.'}
        />
      )}
    </Page>
  )
}

const rowOf = (toolId: string) => document.querySelector<HTMLElement>(`[data-tool="${toolId}"]`)

/** The selected project, else the workspace. */
function useOwner() {
  const { selected } = useSelectedProject()
  const workspace = useWorkspace().me?.workspace
  return selected
    ? { label: selected.name, to: '/pipeline' }
    : { label: workspace?.name ?? 'Workspace', to: '/settings/workspace' }
}

/** With the stages of the open project that call each tool, where its pipeline has it. */
function useCallingStages(records: readonly ListedIntegration[]): IntegrationRow[] {
  const rows = orderRows(mergeIntegrations(records))
  const { selected } = useSelectedProject()
  const { data: project } = useProject(selected?.id)
  if (!project) return rows
  const statuses = toolsOf(records)
  return rows.map(row => {
    const calling = project.stages.filter(stage => stageTools(stage, statuses).includes(row.toolId))
    return calling.length ? { ...row, stagesUsed: calling.map(({ number }) => number) } : row
  })
}

/** Other screens send the user here for one tool. The wish is used up at once; its row is shown when there are rows. */
function useLinkedTool(there: boolean, choose: (toolId: string) => void) {
  const [params, setParams] = useSearchParams()
  const [sought, setSought] = useState<string | null>(null)
  const wanted = params.get('tool')
  const take = useEffectEvent((toolId: string) => {
    if (catalogTool(toolId)) {
      choose(toolId)
      setSought(toolId)
    }
    setParams({}, { replace: true })
  })
  useEffect(() => {
    if (wanted !== null) take(wanted)
  }, [wanted])
  useEffect(() => {
    if (!sought || !there) return
    rowOf(sought)?.scrollIntoView({ block: 'center' })
    setSought(null)
  }, [sought, there])
}

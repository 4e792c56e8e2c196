/** The tools that stages call: all of them in one table, and the chosen one’s details beside it. */
import { Activity, ArrowLeft, Plug, TriangleAlert } from 'lucide-react'
import { useCallback, useEffect, useEffectEvent, useState } from 'react'
import { useNavigate, useSearchParams } from 'react-router'
import { needsAttention } from '../../common/tools'
import type { ListedIntegration } from '../../main/integrations/records'
import { useTemplates } from '../library/templates/data/templates'
import { numbered, stagesUsing } from '../projects/pipeline/stages/rules'
import { toolsOf } from '../projects/pipeline/stages/tool-statuses'
import { useApi, useProject } from '../ui/data'
import { pad2 } from '../ui/format'
import { useDiscardGuard } from '../ui/frame/discard-guard'
import { Page } from '../ui/frame/page'
import { Button, EmptyState, InlineAlert, keepInView, Loading, PageHeader, SegmentedControl } from '../ui/kit'
import { useSelectedProject, useWorkspace } from '../ui/session'
import {
  areDeployments,
  catalogTool,
  groupRows,
  type IntegrationRow,
  isOverLimit,
  mergeIntegrations,
  notifyIntegrationsChanged,
  orderRows,
  useWayBack,
} from './catalog'
import { ConnectToolMenu } from './connect-tool-menu'
import { useConnectionTests } from './connection-tests'
import { IntegrationDrawer } from './drawer/integration-drawer'
import styles from './integrations-screen.module.css'
import { UnsavedFormsContext, useUnsavedForms } from './setup/pieces'
import { IntegrationsTable } from './table/integrations-table'

type Filter = 'all' | 'connected' | 'attention'

const FILTERS: { value: Filter; label: string; shows: (row: IntegrationRow) => boolean }[] = [
  { value: 'all', label: 'All', shows: () => true },
  { value: 'connected', label: 'Connected', shows: row => row.status === 'connected' },
  {
    value: 'attention',
    label: 'Needs attention',
    shows: row => needsAttention(row.status) || isOverLimit(row),
  },
]

export function IntegrationsScreen() {
  const ownerCrumb = useOwnerCrumb()
  const { data, loading, error, reload } = useApi('integrations.list', () =>
    window.plovin!.integrations.list(),
  )
  // Stays true when a refresh fails: somebody may be in the middle of setting a tool up.
  const isLoaded = data !== null
  const rows = useRowsWithStages(data ?? [])

  const reloadEverywhere = useCallback(() => {
    reload()
    notifyIntegrationsChanged()
  }, [reload])
  const tests = useConnectionTests(rows, reloadEverywhere)

  const [filter, setFilter] = useState<Filter>('all')
  const [selectedId, setSelectedId] = useState<string | null>(null)
  const { shows } = FILTERS.find(({ value }) => value === filter)!
  const openRow = isLoaded && rows.find(row => row.toolId === selectedId)

  const unsavedForms = useUnsavedForms()
  const { dialog, guard } = useDiscardGuard({
    hasChanges: unsavedForms.hasUnsaved,
    name: openRow ? openRow.name : '',
  })
  const select = (toolId: string | null) => {
    if (toolId !== selectedId) guard(() => setSelectedId(toolId))
  }
  useLinkedTool(isLoaded, toolId => {
    setFilter('all')
    select(toolId)
  })

  return (
    <Page
      crumbs={[ownerCrumb, { label: 'Integrations' }]}
      actions={
        <>
          <BackToStage />
          <Button icon={Activity} loading={tests.testingAll} disabled={!isLoaded} onClick={tests.testAll}>
            Test all connections
          </Button>
          <ConnectToolMenu rows={isLoaded ? rows : null} isPrimary={!openRow} onPick={select} />
        </>
      }
      aside={
        openRow ? (
          <UnsavedFormsContext value={unsavedForms.change}>
            <IntegrationDrawer
              key={openRow.toolId}
              row={openRow}
              onChanged={reloadEverywhere}
              onClose={() =>
                guard(() => {
                  setSelectedId(null)
                  tableRowOf(openRow.toolId)?.querySelector('button')?.focus()
                })
              }
            />
          </UnsavedFormsContext>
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
              count: isLoaded ? rows.filter(shows).length : undefined,
            }))}
          />
        }
      />
      {tests.notice && (
        <InlineAlert
          // The user may have scrolled down to the tool that was tested.
          ref={keepInView}
          tone={tests.notice.ok ? 'success' : 'warning'}
          title={tests.notice.title}
          onDismiss={tests.dismiss}
        >
          {tests.notice.text}
        </InlineAlert>
      )}
      {isLoaded && error && <RefreshFailure error={error} onRetry={reload} />}
      {loading && <Loading className={styles.middle}>Loading integrations…</Loading>}
      {!loading && !isLoaded && <LoadFailure error={error} onRetry={reload} />}
      {!loading && isLoaded && (
        <IntegrationsTable
          groups={groupRows(rows, shows)}
          selected={selectedId}
          testing={tests.testing}
          onSelect={toolId => select(selectedId === toolId ? null : toolId)}
          onTest={tests.testOne}
          empty={filter === 'connected' ? 'No tools are connected yet.' : 'Nothing needs attention.'}
        />
      )}
      {dialog}
    </Page>
  )
}

/** For a user whom a stage has sent here, as it lacked a tool. */
function BackToStage() {
  const navigate = useNavigate()
  const wayBack = useWayBack()
  if (!wayBack) return null
  return (
    <Button icon={ArrowLeft} onClick={() => navigate(wayBack.path)}>
      Back to stage {pad2(wayBack.stage)}
    </Button>
  )
}

const RefreshFailure = ({ error, onRetry }: { error: string; onRetry: () => void }) => (
  <InlineAlert
    tone="warning"
    title="Couldn’t refresh the integrations"
    actions={
      <Button size="sm" onClick={onRetry}>
        Try again
      </Button>
    }
  >
    {error}
  </InlineAlert>
)

const LoadFailure = ({ error, onRetry }: { error: string | null; onRetry: () => void }) => (
  <EmptyState
    icon={TriangleAlert}
    title="Couldn’t load integrations"
    description={error}
    actions={
      <Button icon={Plug} onClick={onRetry}>
        Try again
      </Button>
    }
    className={styles.middle}
  />
)

const tableRowOf = (toolId: string) => document.querySelector<HTMLElement>(`[data-tool="${toolId}"]`)

/** The first part of the page's path: the selected project, or the workspace if there is none. */
function useOwnerCrumb() {
  const { selected } = useSelectedProject()
  const workspace = useWorkspace().me?.workspace
  return selected
    ? { label: selected.name, to: '/pipeline' }
    : { label: workspace?.name ?? 'Workspace', to: '/settings/workspace' }
}

/**
 * A row for each tool. Its stages are those of the selected project that it is for, or without a project those of the template that new
 * projects get. A tool that none of them uses has the stages of the standard pipeline that could.
 */
function useRowsWithStages(records: readonly ListedIntegration[]): IntegrationRow[] {
  const rows = orderRows(mergeIntegrations(records))
  const { selected } = useSelectedProject()
  const { data: project } = useProject(selected?.id)
  const { templates } = useTemplates()
  // While the selected project is being loaded, nobody knows its stages.
  const stages: Parameters<typeof stagesUsing>[1] =
    project?.stages ?? (selected ? [] : numbered(templates[0]))

  const statuses = toolsOf(records)
  return rows.map(row => {
    const stagesOf = (toolId: string) => stagesUsing(toolId, stages, statuses)
    const ownStages = stagesOf(row.toolId)
    // OpenCode can stand in wherever a stage asks for Claude Code.
    const usingStages = row.fallback && !ownStages.length ? stagesOf('claude_code') : ownStages
    if (!usingStages.length) return row
    return {
      ...row,
      stagesUsed: usingStages.map(({ number }) => number),
      deploysOnly: areDeployments(usingStages.map(({ kind }) => kind)),
    }
  })
}

/**
 * Opens the tool that the address names: other screens link to one in this way. The name is taken out of the address at
 * once, and the tool's row is scrolled to as soon as the table is there.
 */
function useLinkedTool(isLoaded: boolean, onLinked: (toolId: string) => void) {
  const [params, setParams] = useSearchParams()
  const [idToReveal, setIdToReveal] = useState<string | null>(null)
  const linkedId = params.get('tool')

  const openLinked = useEffectEvent((toolId: string) => {
    if (catalogTool(toolId)) {
      onLinked(toolId)
      setIdToReveal(toolId)
    }
    setParams({}, { replace: true })
  })
  useEffect(() => {
    if (linkedId !== null) openLinked(linkedId)
  }, [linkedId])

  useEffect(() => {
    if (!idToReveal || !isLoaded) return
    tableRowOf(idToReveal)?.scrollIntoView({ block: 'center' })
    setIdToReveal(null)
  }, [idToReveal, isLoaded])
}

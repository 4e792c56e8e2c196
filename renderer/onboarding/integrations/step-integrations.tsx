/** The welcome's third step: which of the tools that the chosen template calls work on this computer. */
import { RefreshCw } from 'lucide-react'
import { useState } from 'react'
import type { PipelineTemplate } from '../../../main/session/records'
import { mergeIntegrations } from '../../integrations/catalog'
import { useMayNotConnect } from '../../integrations/setup/pieces'
import { toolsOf } from '../../projects/pipeline/stages/tool-statuses'
import { needsOf } from '../../projects/stage-needs'
import { Missing } from '../../settings/notices'
import { ask, useApi } from '../../ui/data'
import { OS, toolName } from '../../ui/format'
import { Button, Loading } from '../../ui/kit'
import { ErrorBanner, WizardFooter, WizardStep } from '../frame/parts'
import { pickTemplate, useWizardTemplates } from '../template/wizard-templates'
import styles from './integrations.module.css'
import { NO_ANSWER, useScans } from './scans'
import { ToolDrawer } from './tool-drawer'
import { CHECKING, type ToolAction, viewOf } from './tool-view'
import { type ListedTool, ToolsTable } from './tools-table'

interface StepIntegrationsProps {
  templateId: string | null
  onRepository: () => void
  /** Whether any tool is ready. */
  onNext: (isSetUp: boolean) => void
  onBack: () => void
  onSkip: () => void
}

export function StepIntegrations({
  templateId,
  onRepository,
  onNext,
  onBack,
  onSkip,
}: StepIntegrationsProps) {
  const templates = useWizardTemplates()
  const template = pickTemplate(templates, templateId)
  const workspace = useApi('integrations.list', () => window.plovin!.integrations.list())
  const mayNotConnect = useMayNotConnect()
  const [opened, setOpened] = useState<string | null>(null)
  const [error, setError] = useState<string | null>(null)
  const [tested, setTested] = useState<{ toolId: string; done: boolean } | null>(null)
  // Until the workspace tells what has become of it.
  const connecting = tested && (!tested.done || workspace.refreshing) ? tested.toolId : null

  const here = workspace.data && toolsOf(workspace.data)
  const called = mergeIntegrations(workspace.data ?? [])
    .map(row => ({ ...row, stagesUsed: stagesWith(row.toolId, template) }))
    .filter(({ stagesUsed }) => stagesUsed.length > 0)
  const { scans, scanOne, scanAll } = useScans(called.map(({ toolId }) => toolId))
  const tools = called.map(row => {
    const known = {
      ...row,
      status: workspace.loading ? null : row.status,
      models: here?.get(row.toolId)?.models,
    }
    return { row, view: viewOf(known, scans[row.toolId]) }
  })
  const first = needsOf(template, here)
    .filter(({ stages }) => stages.includes(1))
    .map(({ toolId }) => toolName(toolId))
    .join(' and ')
  const openedRow = called.find(({ toolId }) => toolId === opened)

  async function connect(toolId: string) {
    setTested({ toolId, done: false })
    setError(null)
    const result = await ask(() => window.plovin!.integrations.testConnection(toolId), NO_ANSWER)
    setTested({ toolId, done: true })
    workspace.reload()
    const problem = !result.ok ? result.error.message : result.data.ok ? null : result.data.message
    if (problem) {
      setError(problem)
      setOpened(toolId)
    } else if (result.ok && result.data.mirrorError) {
      const name = called.find(row => row.toolId === toolId)?.name ?? toolId
      setError(
        `${name} works on ${OS.thisDevice}, but the workspace couldn’t be updated: ${result.data.mirrorError}`,
      )
    }
  }
  function act(toolId: string, { kind }: ToolAction) {
    if (kind === 'repository') onRepository()
    else if (kind === 'connect') void connect(toolId)
    else if (kind === 'scan') void scanOne(toolId)
    else setOpened(toolId)
  }
  function lookAgain(toolId: string) {
    workspace.reload()
    void scanOne(toolId)
  }
  function closeDrawer(toolId: string) {
    setOpened(null)
    lookAgain(toolId)
    document.querySelector<HTMLElement>(`[data-tool="${toolId}"]`)?.focus()
  }

  return (
    <WizardStep
      title="Set up your integrations"
      subtitle={`We scanned ${OS.thisDevice} for ${wantedTools(tools.length, template)}. A stage can’t start while one of its tools needs attention.${first && ` The first one still needs ${first}: the rest can wait.`}`}
      footer={
        <WizardFooter
          onBack={onBack}
          onSkip={onSkip}
          primary={{ label: 'Continue', onClick: () => onNext(tools.some(({ view }) => view.ready)) }}
        />
      }
    >
      {error && <ErrorBanner onDismiss={() => setError(null)}>{error}</ErrorBanner>}
      {workspace.error && (
        <ErrorBanner>Couldn’t load the workspace’s integrations: {workspace.error}</ErrorBanner>
      )}
      {template ? (
        <section className={styles.scan}>
          <Summary
            tools={tools}
            scanning={workspace.loading || tools.some(({ view }) => view === CHECKING)}
            onScan={() => {
              setError(null)
              workspace.reload()
              scanAll()
            }}
          />
          {tools.length > 0 ? (
            <ToolsTable tools={tools} connecting={connecting} mayNotConnect={mayNotConnect} onAct={act} />
          ) : (
            <p className={styles.none}>This template’s stages call no tools.</p>
          )}
        </section>
      ) : (
        <Missing
          loading={templates.loading}
          words={{
            loading: 'Loading the template…',
            failed: templates.error ?? 'This workspace has no published template.',
          }}
          onRetry={templates.reload}
        />
      )}
      {openedRow && (
        <ToolDrawer
          row={openedRow}
          onClose={() => closeDrawer(openedRow.toolId)}
          onChanged={() => lookAgain(openedRow.toolId)}
        />
      )}
    </WizardStep>
  )
}

const stagesWith = (toolId: string, template: PipelineTemplate | null) =>
  template?.stages.flatMap(({ tools }, index) => (tools.includes(toolId) ? [index + 1] : [])) ?? []

/** "the 12 tools Standard MVP uses" */
function wantedTools(count: number, template: PipelineTemplate | null) {
  const many = count === 0 ? 'tools' : `${count} ${count === 1 ? 'tool' : 'tools'}`
  return `the ${many} ${template?.name ?? 'the pipeline'} uses`
}

interface SummaryProps {
  tools: readonly ListedTool[]
  scanning: boolean
  onScan: () => void
}

function Summary({ tools, scanning, onScan }: SummaryProps) {
  const ready = tools.filter(({ view }) => view.ready).length
  const later = tools.filter(({ view }) => view.later).length
  const waiting = tools.length - ready - later
  return (
    <div className={styles.summary}>
      {scanning ? (
        <Loading>Scanning {OS.thisDevice}…</Loading>
      ) : (
        <p role="status">
          <strong>
            {ready} of {tools.length} ready
          </strong>
          {waiting > 0 && (
            <span className={styles.waiting}>
              {' '}
              · {waiting} {waiting === 1 ? 'needs' : 'need'} attention
            </span>
          )}
          {later > 0 && <span className={styles.later}> · {later} set up later</span>}
        </p>
      )}
      <Button
        variant="ghost"
        size="sm"
        icon={RefreshCw}
        disabled={scanning || tools.length === 0}
        onClick={onScan}
      >
        Scan again
      </Button>
    </div>
  )
}

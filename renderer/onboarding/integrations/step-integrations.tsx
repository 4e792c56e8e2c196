/** The welcome's third step: which of the tools that the chosen template calls work on this computer. */
import { RefreshCw } from 'lucide-react'
import { useState } from 'react'
import type { Result } from '../../../main/core/result'
import type { ConnectionTestResult } from '../../../main/integrations/answers'
import type { PipelineTemplate } from '../../../main/session/records'
import { useMayNotConnect } from '../../integrations/setup/pieces'
import { Missing } from '../../settings/notices'
import { ask, useApi } from '../../ui/data'
import { counted, OS } from '../../ui/format'
import { Button, Loading } from '../../ui/kit'
import { ErrorBanner, WizardFooter, WizardStep } from '../frame/parts'
import { pickTemplate, useWizardTemplates } from '../template/wizard-templates'
import styles from './integrations.module.css'
import { NO_ANSWER } from './scans'
import { useTemplateTools } from './template-tools'
import { ToolDrawer } from './tool-drawer'
import { CHECKING, type ToolAction } from './tool-view'
import { type ListedTool, ToolsTable } from './tools-table'

interface StepIntegrationsProps {
  templateId: string | null
  /**
   * For an action of kind `repository`, which GitHub's row offers: its sign-in belongs to another
   * step.
   */
  onRepository: () => void
  /** `isSetUp`: at least one tool is ready. */
  onNext: (isSetUp: boolean) => void
  onBack: () => void
  onSkip: () => void
}

/**
 * The template decides which tools are listed; the workspace's records and the scans of this
 * computer together decide how each one looks. `useTemplateTools` joins them into `tools`, from
 * which the summary, the table and the drawer are all drawn. What the user presses in a row comes
 * back through `act`, and whatever may have changed a tool ends in a reload of the workspace.
 */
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
  const { tools, missingForFirstStage, scanOne, scanAll } = useTemplateTools(template, workspace)
  const mayNotConnect = useMayNotConnect()
  // Only the id is kept. The row is looked up anew at each render, so the open panel gets fresh
  // data after a reload, and disappears if its tool leaves the list.
  const [openToolId, setOpenToolId] = useState<string | null>(null)
  const [error, setError] = useState<string | null>(null)
  // The latest connection test, null before the first. `isDone` tells only that the test has
  // answered, not that the row is up to date.
  const [lastTest, setLastTest] = useState<{ toolId: string; isDone: boolean } | null>(null)

  const openTool = tools.find(({ row }) => row.toolId === openToolId)?.row
  // After its test, a tool is still being connected until the workspace has told its new status.
  const isConnecting = lastTest && (!lastTest.isDone || workspace.refreshing)

  // Tests the tool, then has the workspace's list loaded again. A failure is told above the table
  // and also opens the tool's panel, where it can be dealt with.
  async function connect(toolId: string) {
    setLastTest({ toolId, isDone: false })
    setError(null)
    const result = await ask(() => window.plovin!.integrations.testConnection(toolId), NO_ANSWER)
    // No await stands between this and the reload, so the row's waiting passes from the test to
    // the reload. The reload follows a failed test too.
    setLastTest({ toolId, isDone: true })
    workspace.reload()

    const failure = failureOf(result)
    if (failure) {
      setError(failure)
      setOpenToolId(toolId)
    } else if (result.ok && result.data.mirrorError) {
      // `tools` is the list from the render in which the button was pressed; the id stands in if
      // the tool isn't found there.
      const name = tools.find(({ row }) => row.toolId === toolId)?.row.name ?? toolId
      setError(
        `${name} works on ${OS.thisDevice}, but the workspace couldn’t be updated: ${result.data.mirrorError}`,
      )
    }
  }

  // "Re-check" arrives here as `connect` as well, since checking a tool again means running its
  // test again. What remains is `drawer`.
  function act(toolId: string, { kind }: ToolAction) {
    if (kind === 'repository') onRepository()
    else if (kind === 'connect') void connect(toolId)
    else if (kind === 'scan') void scanOne(toolId)
    else setOpenToolId(toolId)
  }

  // Both halves are needed: a sign-in made in the panel shows up in the scan, while a changed
  // connection shows up in the workspace's list.
  function scanAgain(toolId: string) {
    workspace.reload()
    void scanOne(toolId)
  }

  function closeDrawer(toolId: string) {
    setOpenToolId(null)
    scanAgain(toolId)
    // React removes the panel only after this handler, so the focus has already left it and isn't
    // lost with it. Keyboard users go on at the row they came from.
    document.querySelector<HTMLElement>(`[data-tool="${toolId}"]`)?.focus()
  }

  // An empty list gives an empty string, which drops the whole sentence from the subtitle. Two
  // names become "Claude Code and GitHub".
  const firstStageNeeds = missingForFirstStage.join(' and ')
  return (
    <WizardStep
      title="Set up your integrations"
      subtitle={`We scanned ${OS.thisDevice} for ${wantedTools(tools.length, template)}. A stage can’t start while one of its tools needs attention.${firstStageNeeds && ` The first one still needs ${firstStageNeeds}: the rest can wait.`}`}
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
            isScanning={workspace.loading || tools.some(({ view }) => view === CHECKING)}
            onScan={() => {
              // A message from an earlier test would no longer fit what the new scan finds.
              setError(null)
              workspace.reload()
              scanAll()
            }}
          />
          {tools.length > 0 ? (
            <ToolsTable
              tools={tools}
              connectingId={isConnecting ? lastTest.toolId : null}
              mayNotConnect={mayNotConnect}
              onAct={act}
            />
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
      {openTool && (
        <ToolDrawer
          row={openTool}
          onClose={() => closeDrawer(openTool.toolId)}
          onChanged={() => scanAgain(openTool.toolId)}
        />
      )}
    </WizardStep>
  )
}

/** Why a tool didn't pass its test. Null where it did. */
function failureOf(result: Result<ConnectionTestResult>): string | null {
  // Two levels: here the request itself failed, below it was answered but the tool didn't pass. A
  // `mirrorError` is no failure in this sense; `connect` reports it separately.
  if (!result.ok) return result.error.message
  return result.data.ok ? null : result.data.message
}

/** "the 12 tools Standard MVP uses" */
function wantedTools(count: number, template: PipelineTemplate | null) {
  // Zero leaves the number out: "the tools Standard MVP uses", or "the tools the pipeline uses"
  // while there is no template.
  const countedTools = count === 0 ? 'tools' : counted(count, 'tool')
  return `the ${countedTools} ${template?.name ?? 'the pipeline'} uses`
}

interface SummaryProps {
  tools: readonly ListedTool[]
  /**
   * Hides the counts and disables the button. The step finds it by comparing each view with the
   * `CHECKING` object itself, so the platform's "asking the server" view, a copy, doesn't hold the
   * summary up.
   */
  isScanning: boolean
  onScan: () => void
}

function Summary({ tools, isScanning, onScan }: SummaryProps) {
  const readyCount = tools.filter(({ view }) => view.ready).length
  const laterCount = tools.filter(({ view }) => view.later).length
  // Holds because no view is both `ready` and `later`; such a tool would be subtracted twice. With
  // 12 tools, 1 ready and 2 for later, 9 are waiting.
  const waitingCount = tools.length - readyCount - laterCount
  return (
    <div className={styles.summary}>
      {isScanning ? (
        <Loading>Scanning {OS.thisDevice}…</Loading>
      ) : (
        <p role="status">
          <strong>
            {readyCount} of {tools.length} ready
          </strong>
          {waitingCount > 0 && (
            <span className={styles.waiting}>
              {' '}
              · {waitingCount} {waitingCount === 1 ? 'needs' : 'need'} attention
            </span>
          )}
          {laterCount > 0 && <span className={styles.later}> · {laterCount} set up later</span>}
        </p>
      )}
      <Button
        variant="ghost"
        size="sm"
        icon={RefreshCw}
        disabled={isScanning || tools.length === 0}
        onClick={onScan}
      >
        Scan again
      </Button>
    </div>
  )
}

/** Why the last run of stage 04 stopped, or can’t begin, and the ways on. */
import { Lock, Plug, RotateCcw, TriangleAlert } from 'lucide-react'
import type { ReactNode } from 'react'
import type { DesignTool } from '../../../main/stages/design/screen-flow/records'
import { useOpenIntegrations } from '../../integrations/catalog'
import { OS } from '../../ui/format'
import { Button, InlineAlert } from '../../ui/kit'
import { StageActionsGuard } from '../../ui/session'
import { ChangePipeline, notApproved, OpenStage, runEndedTitle, StepFailure } from '../common'
import { OpenDesign } from './actions'
import styles from './stage04-screen.module.css'
import type { LoadedStage04 } from './use-stage04'

interface FlowErrorProps {
  handle: LoadedStage04
  /** Whether the notice has the screen’s primary button. */
  lead: boolean
  /** The buttons stand under the text, and not beside it. */
  stacked?: boolean
}

export function FlowError({ handle, lead, stacked }: FlowErrorProps) {
  const { state, retry } = handle
  const { error, failedTool, missingRepository, way } = state
  if (failedTool && !missingRepository) {
    if (handle.pending) return null
    return (
      <ToolProblem
        handle={handle}
        toolId={failedTool}
        title={failedTool === 'figma' ? 'Figma isn’t ready' : 'Pen.dev isn’t available'}
        onRetry={retry}
        lead={lead}
        stacked={stacked}
      >
        {error}
      </ToolProblem>
    )
  }

  // Some failures have to be mended in the design itself, before trying again can help.
  const isMendedInDesign = way?.open === 'design'
  return (
    <StepFailure
      handle={handle}
      title={runEndedTitle(state)}
      stacked={stacked}
      lead={lead && !isMendedInDesign}
      actions={
        isMendedInDesign && <OpenDesign handle={handle} size="sm" variant={lead ? 'primary' : undefined} />
      }
    >
      {state.failure === 'canceled' && '“Try again” goes on from where it stopped, in a new run.'}
    </StepFailure>
  )
}

/** Said before the first run: without Pen.dev, no screen can be drawn. */
export const PenMissing = ({ handle }: { handle: LoadedStage04 }) => (
  <ToolProblem handle={handle} toolId="pen_dev" title="Pen.dev isn’t available" lead stacked>
    Pen.dev isn’t installed on {OS.thisDevice}. Install it and connect it in Integrations.
  </ToolProblem>
)

/** Said before the first import: neither Pen.dev nor Figma is ready, so no design can be read. */
export const NoSource = ({ handle }: { handle: LoadedStage04 }) => (
  <ToolProblem handle={handle} toolId="pen_dev" title="No design can be read here yet" lead stacked>
    Set up Pen.dev or Figma, or change to a pipeline without this stage.
  </ToolProblem>
)

interface ToolProblemProps {
  handle: LoadedStage04
  toolId: DesignTool
  title: string
  /** Tries the failed run again. Without it, no run has failed, and the button only looks again whether the tool is there. */
  onRetry?: () => void
  /** Whether the notice has the screen’s primary button. */
  lead: boolean
  stacked?: boolean
  children: ReactNode
}

function ToolProblem({ handle, toolId, title, onRetry, lead, stacked = false, children }: ToolProblemProps) {
  const openIntegrations = useOpenIntegrations()
  const { state, isUnavailable, reload } = handle
  // A tool that is installed only has to be started, or to have the right document opened, so no integration has to be set up.
  const isMissing = toolId === 'pen_dev' && !state.pen.installed
  const buttons = (
    <>
      <StageActionsGuard>
        <Button
          size="sm"
          variant={lead && !isMissing ? 'primary' : 'ghost'}
          icon={RotateCcw}
          disabled={isUnavailable}
          onClick={onRetry ?? reload}
        >
          {onRetry ? 'Try again' : 'Check again'}
        </Button>
      </StageActionsGuard>
      {/* A stage with work in it stays in its pipeline. */}
      {!state.screens.length && <ChangePipeline projectId={state.projectId} stage={state.stage} />}
      <Button
        size="sm"
        variant={lead && isMissing ? 'primary' : 'secondary'}
        icon={Plug}
        onClick={() => openIntegrations(toolId)}
      >
        Open Integrations
      </Button>
    </>
  )
  return (
    <InlineAlert
      tone={onRetry ? 'danger' : 'warning'}
      icon={TriangleAlert}
      title={title}
      actions={!stacked && buttons}
      className={styles.problem}
    >
      {children}
      {stacked && <div className={styles.waysOn}>{buttons}</div>}
    </InlineAlert>
  )
}

/** Stands over the screens of an earlier run, while an earlier stage has to be approved again. */
export const LockedNotice = ({ stage: { number, name } }: { stage: { number: number; name: string } }) => (
  <InlineAlert
    tone="info"
    icon={Lock}
    title={notApproved(number)}
    actions={<OpenStage number={number} size="sm" />}
  >
    These screens are from an earlier run. Approve {name} to go on with them.
  </InlineAlert>
)

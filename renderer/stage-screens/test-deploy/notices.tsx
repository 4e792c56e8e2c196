/** The notices over the panes of stage 08: how an action ended, what went wrong, and what this computer still lacks. */
import { Activity, Plug } from 'lucide-react'
import { useNavigate } from 'react-router'
import { deployRouteOf } from '../../../common/deployments'
import type { Stage08View } from '../../../main/stages/test-deploy/records'
import { integrationPath } from '../../integrations/catalog'
import { OS, pad2 } from '../../ui/format'
import { Button, InlineAlert } from '../../ui/kit'
import { StageActionsGuard } from '../../ui/session'
import { SetupProblem, useNeighbours, WayOn } from '../common'
import type { LoadedStage08 } from './use-stage08'
import { isFirstSetup } from './words'

/**
 * Stacks the alerts that apply to the current state of stage 08, from how an action ended down to
 * a banner for a tool that gets in the way. The conditions are independent, so several alerts can
 * show at once. Error, problem and production texts arrive ready in the state, while missingSetup
 * words its own by deploy route and by what is already connected. Dismissing a notice and testing
 * a tool go back through the handle, opening the setup through onSetup.
 */
interface Notices08Props {
  handle: LoadedStage08
  onSetup: () => void
}

export function Notices08({ handle, onSetup }: Notices08Props) {
  const { upstream } = useNeighbours()
  const { phase, working, error, configProblem, early, problem, gateReasons, outcome, production } =
    handle.state
  // True only for a project that is past its first setup and has no configuration problem;
  // SetupProblem is given that problem instead, so the user isn't asked twice.
  const lacksSetup = phase === 'setup' && !isFirstSetup(handle.state) && configProblem === null
  // Gate reasons are shown only after a success outside early mode; for a preview they stay
  // hidden.
  const hasPassed = phase === 'live' && !early && outcome?.tone === 'success'
  // With no upstream stage known, the name falls back to plain Testing, so the sentence about
  // previews still reads.
  const testingTitle = upstream ? `stage ${pad2(upstream.number)} · ${upstream.name}` : 'Testing'
  return (
    <>
      {handle.notice && (
        <InlineAlert
          tone={handle.notice.ok ? 'success' : 'warning'}
          actions={
            <Button variant="link" onClick={handle.clearNotice}>
              Dismiss
            </Button>
          }
        >
          {handle.notice.text}
        </InlineAlert>
      )}
      {error !== null && !working && (
        <InlineAlert tone="danger" actions={<WayOn way={handle.state.way} />}>
          {error}
        </InlineAlert>
      )}
      <SetupProblem handle={handle} problem={configProblem} />
      {lacksSetup && (
        <InlineAlert
          tone="warning"
          actions={
            <StageActionsGuard allow="canDeploy">
              <Button size="sm" disabled={handle.isUnavailable} onClick={onSetup}>
                Set up
              </Button>
            </StageActionsGuard>
          }
        >
          {missingSetup(handle.state)}
        </InlineAlert>
      )}
      {early && phase !== 'locked' && (
        <InlineAlert tone="info">
          Previews of merged phases: {testingTitle} isn’t approved yet. They’re logged in the implementation
          stage’s run and don’t approve this stage — the tested code deploys here once it is.
        </InlineAlert>
      )}
      {hasPassed && gateReasons.length > 0 && (
        <InlineAlert tone="warning">{gateReasons.join(' ')}</InlineAlert>
      )}
      {production && (
        <InlineAlert tone="warning" title="Production runs the app’s container alone">
          {production}
        </InlineAlert>
      )}
      {problem?.toolId && <ProblemBanner handle={handle} problem={problem} toolId={problem.toolId} />}
    </>
  )
}

/** Asks for what this computer lacks to deploy a project that has been deployed before. */
function missingSetup({ stage, facts }: Pick<Stage08View, 'stage' | 'facts'>): string {
  // Each case returns and there is no default: with strict type checks, the declared string result
  // makes a newly added route without a case an error.
  switch (deployRouteOf(stage.tools)) {
    case 'vercel':
      // Access comes first, then the choice of team: while authorized is missing or false, the
      // user is sent to Integrations, and only once it is true does the message ask for the team.
      return facts.vercel?.authorized
        ? 'Pick the Vercel team this project deploys to.'
        : `Authorize Vercel in Integrations → Vercel to deploy from ${OS.thisDevice}.`
    case 'github_actions':
      return facts.githubActions?.authorized
        ? 'Pick the GitHub Actions workflow this project deploys with.'
        : `Connect GitHub Actions in Integrations to deploy from ${OS.thisDevice}.`
    case 'docker':
      return facts.host
        ? `Set up the test environment on ${OS.thisDevice} to run deployments here.`
        : `Add the test host in Integrations → Docker (remote host) to run deployments from ${OS.thisDevice}.`
  }
}

interface ProblemBannerProps {
  handle: LoadedStage08
  problem: NonNullable<Stage08View['problem']>
  /**
   * Passed apart from the problem because the caller has already checked it: a problem without a
   * tool id gets no banner.
   */
  toolId: string
}

/** Tells that a tool keeps the deployment from working. Faults of the product itself are told at the step that has failed. */
function ProblemBanner({ handle, problem: { title, body }, toolId }: ProblemBannerProps) {
  const navigate = useNavigate()
  // The handle's testing field holds the id of the tool under test: with this tool's id the button
  // shows as loading, with another id it is disabled, and with null it can be pressed.
  return (
    <InlineAlert
      tone="danger"
      variant="banner"
      title={title}
      actions={
        <>
          <Button
            size="sm"
            icon={Activity}
            loading={handle.testing === toolId}
            disabled={handle.testing !== null && handle.testing !== toolId}
            onClick={() => handle.testTool(toolId)}
          >
            Test connection
          </Button>
          <Button size="sm" variant="ghost" icon={Plug} onClick={() => navigate(integrationPath(toolId))}>
            Open integration
          </Button>
        </>
      }
    >
      {body}
    </InlineAlert>
  )
}

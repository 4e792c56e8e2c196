/** In the place of the steps while nothing can be deployed: what a deployment does, and the button that sets it up. */
import { Server, Settings } from 'lucide-react'
import { deployRouteOf } from '../../../common/deployments'
import type { DeployRoute } from '../../../main/deploy/records'
import type { Stage08View } from '../../../main/stages/test-deploy/records'
import { OS, pad2 } from '../../ui/format'
import { Button, ToolChip } from '../../ui/kit'
import { StageActionsGuard } from '../../ui/session'
import { PlannedWork, useNeighbours } from '../common'
import type { LoadedStage08 } from './use-stage08'

type Step = [name: string, tool: string, what: string]

const SMOKE_TEST: Step = ['Smoke test', 'Playwright', 'The paths answer 200; the home page renders']

/** The test host builds by itself, unless the setup has this computer do it. */
const buildSteps = (here: boolean): readonly Step[] => [
  [
    'Build image',
    'Docker',
    here ? `docker build on ${OS.thisDevice}, for the test host’s platform` : 'docker build on the test host',
  ],
  [
    'Transfer image to test host',
    'Docker',
    here ? 'docker save | ssh host docker load — no registry' : 'Built on the test host: nothing to send',
  ],
]

/** Docker’s begin with those that build. */
const STEPS: Record<DeployRoute, readonly Step[]> = {
  docker: [
    ['Start container on test host', 'Docker', 'Next to the live one, on its own port, until it answers'],
    ['Configure proxy host', 'Nginx Proxy Manager', 'Points the test name at the new container'],
    ['Create DNS record', 'Cloudflare', 'Creates or updates the name’s record'],
    SMOKE_TEST,
  ],
  vercel: [
    [
      'Prepare Vercel project',
      'Vercel',
      'The team’s project (created when missing) and its preview variables',
    ],
    ['Build on Vercel', 'Vercel', 'Uploads the commit’s files; Vercel builds a preview deployment'],
    [
      'Create DNS record',
      'Cloudflare',
      'CNAME of the test address to Vercel (when Cloudflare is on the stage)',
    ],
    ['Assign test address', 'Vercel', 'Points the test address at the new deployment'],
    SMOKE_TEST,
  ],
  github_actions: [
    ['Select workflow', 'GitHub Actions', 'The repository’s deploy workflow (or the one you pick)'],
    ['Run workflow', 'GitHub Actions', 'Waits for a run on this commit, or dispatches workflow_dispatch'],
    [
      'Create DNS record',
      'Cloudflare',
      'CNAME of the test address to the workflow’s URL (when Cloudflare is on the stage)',
    ],
    SMOKE_TEST,
  ],
}

const DOCKER =
  'Choose the address the project answers at, the container’s port and what the smoke test checks.'

function introOf({
  stage,
  facts,
  pendingPhase,
}: Pick<Stage08View, 'stage' | 'facts' | 'pendingPhase'>): string {
  switch (deployRouteOf(stage.tools)) {
    case 'vercel':
      return `This stage deploys on Vercel (its template lists Vercel). ${
        facts.vercel?.authorized
          ? 'Pick the team and, optionally, a test address on your domain.'
          : 'Authorize Vercel in Integrations → Vercel, then pick the team here.'
      }`
    case 'github_actions':
      return `This stage deploys with GitHub Actions (its template lists GitHub Actions). ${
        facts.githubActions?.authorized
          ? 'Pick the workflow and, optionally, a test address on your domain.'
          : 'Connect it in Integrations → GitHub Actions, then pick the workflow here.'
      }`
    case 'docker':
      if (!facts.host) {
        return 'The container runs on the remote Docker host saved in Integrations → Docker. Add it there, then choose the test address here.'
      }
      return pendingPhase
        ? `${DOCKER} Phase ${pendingPhase.number} · ${pendingPhase.name} deploys as soon as it’s saved.`
        : `${DOCKER} A deployment waiting for this starts as soon as it’s saved.`
  }
}

interface DeployEmptyProps {
  handle: LoadedStage08
  onSetup: () => void
}

export function DeployEmpty({ handle, onSetup }: DeployEmptyProps) {
  const { upstream } = useNeighbours()
  const { state } = handle
  const locked = state.phase === 'locked'
  const route = deployRouteOf(state.stage.tools)
  const built = route === 'docker' ? buildSteps(state.config?.buildOn === 'local') : []
  const before = upstream ? `stage ${pad2(upstream.number)} · ${upstream.name}` : 'the earlier stage'
  return (
    <PlannedWork
      label="Test environment"
      width={820}
      icon={Server}
      title={locked ? 'Deploying starts once testing passes' : 'Set up the test environment'}
      description={
        locked
          ? `Approve ${before} and its code deploys here automatically. The previous deployment stays live until the new one passes its smoke test.`
          : introOf(state)
      }
      rowsLabel="Steps of a deployment"
      rows={[...built, ...STEPS[route]].map(([name, tool, detail], index) => ({
        number: index + 1,
        name,
        detail,
        tool: <ToolChip label={tool} status="off" />,
      }))}
      waitsFor={locked ? upstream : undefined}
    >
      {state.configProblem === null && (
        <StageActionsGuard allow="canDeploy">
          <Button variant="primary" icon={Settings} disabled={handle.isUnavailable} onClick={onSetup}>
            Set up the environment
          </Button>
        </StageActionsGuard>
      )}
    </PlannedWork>
  )
}

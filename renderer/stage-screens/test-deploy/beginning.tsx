/** Stands in the place of the steps while nothing can be deployed: what a deployment will do, and the button that opens its setup. */
import { Server, Settings } from 'lucide-react'
import { useNavigate } from 'react-router'
import { deployRouteOf } from '../../../common/deployments'
import type { DeployRoute } from '../../../main/deploy/records'
import type { Stage08View } from '../../../main/stages/test-deploy/records'
import { openTemplate } from '../../projects/navigation'
import { useProject } from '../../ui/data'
import { OS, pad2 } from '../../ui/format'
import { Button, ToolChip } from '../../ui/kit'
import { StageActionsGuard } from '../../ui/session'
import { PlannedWork, useNeighbours } from '../common'
import type { LoadedStage08 } from './use-stage08'

/** One row of the list that tells what a deployment will do. */
type PlannedStep = [name: string, tool: string, detail: string]

/**
 * Closes the list of all three routes in `STEPS`, so the wording of the check is the same wherever
 * the project is deployed.
 */
const SMOKE_TEST: PlannedStep = ['Smoke test', 'Playwright', 'The paths answer 200; the home page renders']

/** With Docker, the image is built on this computer or on the test host, as the setup says. */
const BUILD_STEPS: Record<'local' | 'host', readonly PlannedStep[]> = {
  local: [
    ['Build image', 'Docker', `docker build on ${OS.thisDevice}, for the test host’s platform`],
    ['Transfer image to test host', 'Docker', 'docker save | ssh host docker load — no registry'],
  ],
  host: [
    ['Build image', 'Docker', 'docker build on the test host'],
    ['Transfer image to test host', 'Docker', 'Built on the test host: nothing to send'],
  ],
}

/** What a deployment does. With Docker, `BUILD_STEPS` come before these. */
const STEPS: Record<DeployRoute, readonly PlannedStep[]> = {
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

/**
 * Opens both sentences that the Docker route can show once a test host is known; `introOf` adds
 * who is waiting for the setup to be saved.
 */
const DOCKER_INTRO =
  'Choose the address the project answers at, the container’s port and what the smoke test checks.'

/**
 * Added to the introduction when the route is Docker and there is no host. `DeployEmpty` shows the
 * button to the template under the same condition, so the advice and the way to follow it appear
 * together.
 */
const NO_SERVER =
  'Without a server of your own, a hosting service can take the deployments: add Vercel or GitHub Actions to this stage in the pipeline’s template, then resync the project.'

/** What the user has to choose before the first deployment, or which tool is to be connected first. */
function introOf({
  stage,
  facts,
  pendingPhase,
}: Pick<Stage08View, 'stage' | 'facts' | 'pendingPhase'>): string {
  // There is no default case: with strict type checks, a route added to `DeployRoute` fails to
  // compile here until it gets a text, just as `STEPS` demands a list for it.
  switch (deployRouteOf(stage.tools)) {
    // Facts that are absent count the same as an account that is not authorized: both send the
    // user to Integrations first.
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
      // The missing host is looked at before the waiting phase, because saving the setup can't
      // start a container without a host. A phase that waits is therefore not mentioned until the
      // host is there.
      if (!facts.host) {
        return `The container runs on the remote Docker host saved in Integrations → Docker. Add it there, then choose the test address here. ${NO_SERVER}`
      }
      // With phase 3 named Login waiting, the text ends in “Phase 3 · Login deploys as soon as
      // it’s saved.” Without a phase it speaks of a waiting deployment in general.
      return pendingPhase
        ? `${DOCKER_INTRO} Phase ${pendingPhase.number} · ${pendingPhase.name} deploys as soon as it’s saved.`
        : `${DOCKER_INTRO} A deployment waiting for this starts as soon as it’s saved.`
  }
}

interface DeployEmptyProps {
  handle: LoadedStage08
  /**
   * Called when the setup button is pressed. Opening the setup is left to the parent; nothing is
   * saved from here.
   */
  onSetup: () => void
}

/**
 * Has two forms. While the phase is `locked`, title, description and `waitsFor` point to the stage
 * before; otherwise they tell what to set up. The planned steps are listed in both, and being
 * locked doesn't hide the setup button, so the environment can be prepared ahead of time.
 */
export function DeployEmpty({ handle, onSetup }: DeployEmptyProps) {
  const { upstream } = useNeighbours()
  const { state } = handle
  const isLocked = state.phase === 'locked'
  // There may be no neighbour before this stage, so the sentence needs words that work without a
  // number and a name.
  const upstreamTitle = upstream ? `stage ${pad2(upstream.number)} · ${upstream.name}` : 'the earlier stage'

  // Derived from the stage's tools exactly as in `introOf`, so that the introduction and the list
  // of steps speak of the same route.
  const route = deployRouteOf(state.stage.tools)
  // Before the first setup there is no config, and the build is then shown on the test host; only
  // an explicit `local` changes that. Docker thus lists 2 + 4 = 6 steps, Vercel 5 and GitHub
  // Actions 4.
  const buildSteps =
    route === 'docker' ? BUILD_STEPS[state.config?.buildOn === 'local' ? 'local' : 'host'] : []
  // The build steps come first because rows are numbered by their place in the joined list: with
  // Docker, “Start container on test host” becomes number 3.
  const steps = [...buildSteps, ...STEPS[route]]
  return (
    <PlannedWork
      label="Test environment"
      width={820}
      icon={Server}
      title={isLocked ? 'Deploying starts once testing passes' : 'Set up the test environment'}
      description={
        isLocked
          ? `Approve ${upstreamTitle} and its code deploys here automatically. The previous deployment stays live until the new one passes its smoke test.`
          : introOf(state)
      }
      rowsLabel="Steps of a deployment"
      rows={steps.map(([name, tool, detail], index) => ({
        number: index + 1,
        name,
        detail,
        tool: <ToolChip label={tool} status="off" />,
      }))}
      waitsFor={isLocked ? upstream : undefined}
    >
      {state.configProblem === null && (
        <StageActionsGuard allow="canDeploy">
          <Button variant="primary" icon={Settings} disabled={handle.isUnavailable} onClick={onSetup}>
            Set up the environment
          </Button>
        </StageActionsGuard>
      )}
      {route === 'docker' && !state.facts.host && <OpenTemplate projectId={state.projectId} />}
    </PlannedWork>
  )
}

/** Leads to where the stage can be given a hosting service. A pipeline that its repository describes has no template. */
function OpenTemplate({ projectId }: { projectId: string }) {
  const navigate = useNavigate()
  // Undefined as long as the project has not been loaded, so the button may appear a moment after
  // the rest. Both hooks have to stay above the early return, since React needs the same hooks on
  // every render.
  const templateId = useProject(projectId).data?.templateId
  if (!templateId) return null
  return (
    <Button onClick={() => navigate('/templates', { state: openTemplate(templateId) })}>
      Use a hosting service
    </Button>
  )
}

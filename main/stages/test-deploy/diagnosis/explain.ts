// Explains to an agent what each step of a deployment does.

import type { DeployRoute } from '../../../deploy/records'
import type { DeployPlan } from '../../../deploy/steps/records'
import { DNS_TARGET } from '../../../deploy/vercel/domains'
import type { SetupView } from '../../common/deploying/setup/records'

/**
 * Both plan and setup can be null, so the texts below take each fact from whichever is there and
 * end in a general phrase when neither has it.
 */
interface StepFacts {
  route: DeployRoute
  plan: DeployPlan | null
  setup: SetupView | null
  /** The test host's name, as people read it. */
  host: string | null
}

/**
 * Chooses by route: GitHub Actions gets a single line without numbered steps, Vercel gets five
 * steps, and every other route the six of a host. Each entry of the array is one line of text.
 */
export function explainSteps(stepFacts: StepFacts): string[] {
  if (stepFacts.route === 'github_actions') {
    return [
      'This deployment ships through GitHub Actions: the workflow run’s log on GitHub has the build output.',
    ]
  }
  return stepFacts.route === 'vercel' ? onVercel(stepFacts) : onHost(stepFacts)
}

/**
 * Carries no number of its own, since this step is the sixth on a host and the fifth on Vercel.
 * Paths '/' and '/health' read as "GET /, /health"; without a setup, only '/' is named.
 */
const smokeTestText = ({ setup }: StepFacts, address: string): string =>
  `Smoke test: GET ${(setup?.smokePaths ?? ['/']).join(', ')} at ${address}; each must answer 2xx after redirects.`

function onHost(stepFacts: StepFacts): string[] {
  const { plan, setup } = stepFacts
  const host = stepFacts.host ?? 'the test host'
  // An empty hostname counts as missing here, since || passes it over where ?? would keep it.
  const address = setup?.hostname || plan?.hostname || 'the test address'
  const port = plan?.containerPort || setup?.containerPort || 'the app’s port'
  // A compose file decides how the build is described: with one, compose builds the services;
  // without one, it's a plain docker build of the Dockerfile.
  const file = plan?.compose?.file ?? setup?.composeFile
  // What the plan says wins over the setup. Anything but 'local', also when neither says, reads as
  // built on the host.
  const builtAt = (plan?.builtOn ?? setup?.buildOn) === 'local' ? 'on the developer’s machine' : `on ${host}`
  const build = file
    ? `docker compose build of the services in ${file}`
    : `docker build -f ${plan?.dockerfile ?? setup?.dockerfile ?? 'Dockerfile'}`
  // Only a plan knows the image and platform. The leading space belongs to this part, so the
  // sentence stays well formed when it is empty.
  const image = plan ? ` of ${plan.image} for ${plan.platform}` : ''
  // A fixed host port can be held by one container at a time, which is why the live version has to
  // stop first. A port with container 3000 and host 8080 is written 8080:3000, in Docker's order.
  const ports = setup?.ports.length
    ? `The ports ${setup.ports.map(({ container, host: own }) => `${own}:${container}`).join(', ')} are published, so the live version is stopped first.`
    : 'The host’s port is chosen automatically: the versions take turns on two, and the live one goes on meanwhile.'
  const hosts = setup?.extraHosts.length ? ` --add-host ${setup.extraHosts.join(', ')}` : ''
  return [
    `1. Build image: ${build}${image}, ${builtAt}, from the commit’s files alone.`,
    `2. Transfer image to test host: docker save, gzip and ssh ${host} "gunzip | docker load". There is no registry. An image that was built on the host is there already.`,
    `3. Start container on test host: docker run --restart unless-stopped with container port ${port}${hosts} and the variables as an env file. It must run, be healthy and answer HTTP on that port within 2 minutes. ${ports}`,
    `4. Configure proxy host: Nginx Proxy Manager leads ${address} to the container.`,
    `5. Create DNS record: Cloudflare leads ${address} to the proxy${setup?.proxied ? ', through its own' : ''}.`,
    `6. ${smokeTestText(stepFacts, address)}`,
  ]
}

function onVercel(stepFacts: StepFacts): string[] {
  const { plan, setup } = stepFacts
  // The empty object keeps the destructuring from throwing when there is no plan or it has no
  // Vercel part; all five are undefined then.
  const { team, project, deploymentId, url, inspectorUrl } = plan?.vercel ?? {}
  const address = setup?.hostname || url || 'the deployment’s own address'
  // A missing value makes its entry falsy, and the filter drops it, so "project undefined" can't
  // appear.
  const facts = [
    team && `team ${team}`,
    project && `project ${project}`,
    deploymentId && `deployment ${deploymentId}`,
    url && `address ${url}`,
    inspectorUrl && `inspector ${inspectorUrl}`,
  ].filter(Boolean)
  // The line of facts has no number, as it isn't a step. It is left out when nothing is known.
  return [
    ...(facts.length ? [`Vercel: ${facts.join(', ')}.`] : []),
    '1. Prepare Vercel project: the project exists, and has the setup’s variables for its previews.',
    '2. Build on Vercel: the commit’s files are uploaded, and Vercel builds a preview deployment of them.',
    `3. Create DNS record: a CNAME from the test address to ${DNS_TARGET}.`,
    '4. Assign test address: the address becomes the deployment’s.',
    `5. ${smokeTestText(stepFacts, address)}`,
  ]
}

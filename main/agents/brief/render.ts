// Writes the brief: what the pipeline will do with an agent's work, and what that asks of the code.

import type { ComposeService } from '../../../common/deployments'
import { someOf } from '../../../common/texts'
import { siteOrigin } from '../../core/config'
import { OS } from '../../core/platform'
import type { TurnPurpose } from '../offers/offer'
import { type BriefFacts, type DeployFacts, dockerfileOf, type RepoFacts, type TestingFacts } from './facts'
import { rulesSection } from './rules'

/**
 * CLOSINGS is a record over this type, so a purpose added to TurnPurpose doesn't compile until it
 * has its closing paragraphs or is excluded here.
 */
export type BriefPurpose = Exclude<TurnPurpose, 'spec'>

/**
 * The audience is worked out once and steers three places: whether the Dockerfile is mentioned,
 * whether the rules and the state of the repository are told, and which closing paragraph ends the
 * brief. They have to agree, so don't decide any of them separately.
 */
export function renderBrief(facts: BriefFacts, purpose: BriefPurpose): string {
  const { testing, deploy } = facts
  const audience = audienceOf(facts)
  const checks = deploy ? 'these stages' : 'these checks'
  const dockerfile = audience === 'container' ? ', the Dockerfile' : ''
  // A part that doesn't apply is spread in as an empty array. An empty string in its place would
  // leave a gap of blank lines after the join.
  return [
    '# The pipeline your work goes through',
    `After the phase is merged, Plovin runs it through ${checks} with nobody in between. Write the code${dockerfile} and the configuration so each passes the first time. This is Plovin’s own setup: don’t add CI files for it.`,
    ...(testing ? [testingSection(testing, dockerfileOf(facts))] : []),
    ...(deploy ? [deploySection(deploy)] : []),
    ...(audience === 'checks' ? [] : [rulesSection(facts), repoSection(facts.repo)]),
    CLOSINGS[purpose][audience],
  ].join('\n\n')
}

/** What the code is written for: a container, a hosting service that builds it, or only checks that never start it. */
type Audience = 'container' | 'hosted' | 'checks'

/**
 * The deployment decides before the tests do: a project with full tests and a Vercel deployment
 * counts as hosted, although its tests may build a container as well.
 */
function audienceOf({ testing, deploy }: BriefFacts): Audience {
  // Compared with false on purpose: without a testing stage `quick` is undefined, and that must
  // not count as full tests.
  if (deploy) return deploy.route === 'docker' ? 'container' : 'hosted'
  // The quick checks leave out the one that builds and starts the container.
  return testing?.quick === false ? 'container' : 'checks'
}

/** The brief's last paragraph, by what the agent is about to do. */
const CLOSINGS: Record<BriefPurpose, Record<Audience, string>> = {
  plan: {
    container:
      'When you plan this phase: if it ships something that runs and the repository lacks what this pipeline needs (the Dockerfile and .dockerignore, .env.example entries, a health route, start-up migrations, the compose services the features use), put it in a task (area: infra), and copy the points above that a task depends on into its "Notas técnicas".',
    hosted:
      'When you plan this phase: if it ships something that runs and the repository lacks what this pipeline needs (a working "build" script, .env.example entries, a health route), put it in a task (area: infra), and copy the points above that a task depends on into its "Notas técnicas".',
    checks:
      'When you plan this phase, keep what these checks need (their config, the Playwright tests of new screens) in its tasks.',
  },
  task: {
    container:
      'When your task touches the server start-up, configuration, a new external service or the container files, keep to the above, and add each new variable to .env.example in the same change. If the task needs something the deployment doesn’t give (another port, a new service), say so in your summary.',
    hosted:
      'When your task touches the build, configuration or a new external service, keep to the above, and add each new variable to .env.example in the same change. If the task needs something the deployment doesn’t give (a long-running process, local disk), say so in your summary.',
    checks: 'Keep these checks passing with your change.',
  },
  fix: {
    container:
      'Keep your fix consistent with the above: don’t change the port, the Dockerfile path or the variables’ names unless that is the fix, and add any new variable to .env.example.',
    hosted:
      'Keep your fix consistent with the above: don’t change the build script or the variables’ names unless that is the fix, and add any new variable to .env.example.',
    checks: 'Keep these checks passing with your fix.',
  },
}

// ── Testing ──────────────────────────────────────────────────────────────────────────────────────────────────────

function testingSection({ quick, semgrep, sonarqube, playwright }: TestingFacts, dockerfile: string): string {
  const heading = `## Stage 07 · Testing — on the developer’s ${OS.device}`
  // The quick list is fixed: the flags of the tools and the Dockerfile play no part in it.
  if (quick) {
    return [
      heading,
      '- Lint and Typecheck run the repository’s own tools (ESLint or Biome, tsc / its "lint" and "typecheck" scripts): keep them configured and passing.',
      '- Playwright runs the UI tests, starting the app with playwright.config’s webServer.',
    ].join('\n')
  }
  // Lint, type check, unit tests, the container build and the review are told for any full run.
  // The three tools in between appear when the stage has them. The Dockerfile's path is written
  // into the command, so the agent sees the very file that is built.
  return [
    heading,
    '- Lint, Typecheck and Unit tests run the repository’s own tools (ESLint or Biome, tsc, Vitest or Jest / its "lint", "typecheck" and "test" scripts): keep them configured and passing.',
    `- Build & run: \`docker build -f ${dockerfile} .\`, then \`docker run -d -P <image>\` with no variables and no other services. It passes when the container answers HTTP below 500 on \`GET /\` at its first EXPOSEd port within 45 s (a one-shot container: exits 0). Without a Dockerfile it only runs the "build" script and reports the missing Dockerfile.`,
    ...(semgrep ? ['- Semgrep: security rules over the code.'] : []),
    ...(sonarqube
      ? ['- SonarQube: its quality gate (bugs, vulnerabilities, code smells, duplication).']
      : []),
    ...(playwright
      ? ['- Playwright: the UI tests, starting the app with playwright.config’s webServer.']
      : []),
    '- An LLM code review of the changes.',
  ].join('\n')
}

// ── Deployment ───────────────────────────────────────────────────────────────────────────────────────────────────

const SECTIONS: Record<DeployFacts['route'], (deploy: DeployFacts) => string[]> = {
  // A host name here comes from the setup, since gather suggests one for the docker route alone.
  // That is why no "suggested" remark is needed, as addressLine has it.
  vercel: deploy => [
    '## Stage 08 · Deploy to the test environment (Vercel)',
    deploy.hostname
      ? `- Address: https://${deploy.hostname} (a custom name pointed at Vercel); Vercel serves HTTPS.`
      : '- Address: the preview deployment’s own *.vercel.app URL (it changes with each deployment): never hard-code it.',
    '- Build: Vercel builds the merged commit’s tracked files (no .env, node_modules or build output travel) with the framework preset it detects from package.json, running the "build" script. No Dockerfile is used, and no long-running server process: server code runs as Vercel Functions.',
    smokeTest(deploy),
    `- Variables: set in Plovin, never in the repository; Plovin sets them on the Vercel project as Preview variables before each deployment.${variablesSetNow(deploy)}`,
  ],
  // This route lists no variables, unlike the other two: the workflow builds and publishes by
  // itself.
  github_actions: deploy => [
    '## Stage 08 · Deploy to the test environment (GitHub Actions)',
    deploy.hostname
      ? `- Address: https://${deploy.hostname} (a custom name pointed at the URL the workflow published); HTTPS is the workflow’s.`
      : '- Address: the GitHub Deployment environment URL the workflow published (it may change with each run): never hard-code it.',
    '- Build: GitHub Actions runs the repository’s workflow on the merged commit (`workflow_dispatch`, or a run already on that SHA). No Dockerfile is used by Plovin.',
    smokeTest(deploy),
  ],
  // The address, build and run lines have their own functions because their wording depends on the
  // setup and on whether a compose file is used. The port comes from portOf here and in runLine,
  // so both lines name the same one.
  docker: deploy => [
    '## Stage 08 · Deploy to the test environment',
    addressLine(deploy),
    buildLine(deploy),
    runLine(deploy),
    `- Healthy: the container keeps running (a HEALTHCHECK, when there is one, turns healthy) and answers HTTP on port ${portOf(deploy)} within 2 minutes.`,
    smokeTest(deploy, ' (a redirect to a public login page is fine)'),
    variablesLine(deploy),
  ],
}

const deploySection = (deploy: DeployFacts): string => SECTIONS[deploy.route](deploy).join('\n')

/**
 * The paths ["/", "/health"] become "`GET /`, `GET /health`". gather puts "/" in place of an empty
 * list, so the sentence has at least one path to name. The remark goes right after the condition
 * on redirects, which it softens.
 */
const smokeTest = ({ smokePaths }: DeployFacts, remark = '') =>
  `- Smoke test: ${smokePaths.map(path => `\`GET ${path}\``).join(', ')} must end in 2xx after redirects${remark}; then the home page opens in a headless browser and must render without errors.`

/** How many names of variables the brief lists at most. */
const MOST_NAMES = 40

/**
 * Begins with a space because it is appended to a finished sentence.
 */
const variablesSetNow = ({ variables }: DeployFacts) =>
  variables.length ? ` Set now: ${someOf(variables, MOST_NAMES)}.` : ' None are set yet.'

/**
 * Null when the setup, the suggested service and the Dockerfile all give no port. The words in
 * angle brackets then stand in the text where the number would be, so use this for text and not
 * for arithmetic.
 */
const portOf = ({ containerPort }: DeployFacts) => containerPort ?? '<the port the Dockerfile EXPOSEs>'

function addressLine({ hostname, https, configured }: DeployFacts): string {
  // Happens when the setup has no host name and none could be derived from the proxy manager's
  // address. The agent still learns what kind of address to expect.
  if (!hostname) {
    return '- Address: set up in stage 08 (a host name such as app-test.example.com, HTTPS ending at the proxy): never hard-code it.'
  }
  const suggested = configured ? '' : ' (suggested; the user confirms it in stage 08)'
  // Without HTTPS the sentence is dropped as a whole, in step with containerRules, which then
  // leaves out its rule on forwarded headers and Secure cookies.
  const proxy = https
    ? ' HTTPS ends at Cloudflare / Nginx Proxy Manager: the container gets plain HTTP with X-Forwarded-Proto: https and X-Forwarded-Host.'
    : ''
  return `- Address: ${siteOrigin(hostname, { https })}${suggested}.${proxy}`
}

/**
 * Shared by both kinds of build, since the same holds for both: a file that the code needs but
 * that isn't committed won't be there when the image is built.
 */
const FROM_TRACKED_FILES =
  'from `git archive` of the merged commit — tracked files only (no .env, node_modules, build output or other untracked files).'

/**
 * A compose file takes precedence over the Dockerfile. The compose command carries no platform
 * option, so the target is told in words and an unknown one is described. `docker build` gets
 * `--platform` and needs a value, so there an unknown one becomes linux/amd64.
 */
function buildLine(deploy: DeployFacts): string {
  const { compose, platform, dockerfile } = deploy
  const where = buildPlace(deploy)
  if (compose) {
    const target = platform ?? 'the test host’s platform (usually linux/amd64)'
    // The backslashes keep `${VAR}` and `${NAME}` as literal text for the agent. Without them the
    // template would look for variables of those names in this module.
    return `- Build: \`docker compose -f ${compose.file} build\` ${where}, for ${target}, ${FROM_TRACKED_FILES} The variables below are there for \`\${VAR}\` interpolation, so \`build.args: { NAME: \${NAME} }\` works.`
  }
  return `- Build: \`docker build --platform ${platform ?? 'linux/amd64'} -f ${dockerfile} .\` ${where}, ${FROM_TRACKED_FILES} No build args.`
}

function buildPlace({ buildOn, platform, host }: DeployFacts): string {
  // A build on the host runs on the platform it is meant for, so emulation can't come up. The
  // label is added when the host is known.
  if (buildOn === 'host') return host ? `natively on the test host (${host})` : 'natively on the test host'
  // Node says "x64" where Docker says "amd64", so anything other than arm64 is put down as amd64.
  const native = process.arch === 'arm64' ? 'arm64' : 'amd64'
  // On an arm64 computer, "linux/amd64" doesn't end in "arm64", so the brief mentions emulation;
  // "linux/arm64" does, and it stays silent. With an unknown platform nothing is claimed either.
  const emulated = platform && !platform.endsWith(native) ? ` (under emulation on its ${native} CPU)` : ''
  const target = platform ?? 'the test host’s platform (usually linux/amd64)'
  return `on the developer’s ${OS.device} for ${target}${emulated}`
}

function runLine(deploy: DeployFacts): string {
  const { compose, configured, ports, extraHosts } = deploy
  const port = portOf(deploy)
  // With a compose file the setup's fixed ports aren't mentioned; they shape just the plain
  // `docker run` below.
  if (compose) {
    const suggested = configured ? '' : ' — suggested; the user confirms it in stage 08'
    const hosts = extraHosts.length
      ? ` Extra hosts: ${extraHosts.map(entry => `\`${entry}\``).join(', ')}.`
      : ''
    return `- Run: the \`${compose.service}\` service is routed (container port ${port})${suggested} and is the only one with a host port; a new version starts next to the live one and replaces it after it passes. The other services (databases, caches, workers) run as one stack updated in place, their named volumes kept between deployments; services reach each other by service name. Bind mounts of the source into built services are dropped (the image has the code); repository files other services mount (configs, init scripts) are copied.${hosts}`
  }
  // Ports [{ host: 8080, container: 3000 }] give "-p 8080:3000". With none set, the host port
  // stays open and the container port comes from portOf, as in "-p <host port>:3000".
  const publish = ports.length
    ? ports.map(({ host, container }) => `-p ${host}:${container}`).join(' ')
    : `-p <host port>:${port}`
  // Each entry brings its own leading space, so an empty list leaves no double space in the
  // command.
  const extra = extraHosts.map(entry => ` --add-host ${entry}`).join('')
  // Two containers can't hold the same host port at once. With fixed ports the live version
  // therefore has to stop before the new one starts, which costs a short outage; otherwise both
  // can run side by side until the new one has passed.
  const change = ports.length
    ? 'The host ports are fixed (the setup’s Ports, 1→1): a new version stops the live one, starts on the same ports and, if it fails, the live one starts again — the test address answers nothing for those seconds'
    : 'A new version starts next to the live one (the versions take turns on two host ports) and replaces it after it passes'
  return `- Run: \`docker run -d --restart unless-stopped ${publish}${extra} --env-file <the variables> <image>\`. ${change} (the container must be stateless: data goes to a database or a volume).`
}

/**
 * gather keeps in `derived` just the names that are also in `variables`, so this sentence singles
 * out some of the names listed before it. Each of the two lists is shortened by itself.
 */
function variablesLine(deploy: DeployFacts): string {
  const { derived } = deploy
  const filled = derived.length ? ` Plovin filled ${someOf(derived, MOST_NAMES)} itself.` : ''
  return `- Variables: set in Plovin, never in the repository.${variablesSetNow(deploy)}${filled} Plovin reads .env.example (and the compose file’s \`\${VAR}\`s) and fills what it can — the public URL and host names, CORS/CSRF origins, PORT, NODE_ENV-like settings, generated secrets (…_SECRET, APP_KEY…), connection URLs to the compose services — and asks the user for the rest (provider keys, passwords).`
}

// ── Repository ───────────────────────────────────────────────────────────────────────────────────────────────────

function repoSection({ dockerfile, exposed, compose, envExample, dockerignore }: RepoFacts): string {
  // The port and the remark on .dockerignore are shown together with a Dockerfile; when there is
  // none, the line just says "none yet". These are files found on disk, whereas the deployment's
  // Dockerfile may be a mere default path.
  const port = exposed ? `EXPOSE ${exposed}` : 'no EXPOSE'
  const ignoreFile = dockerignore ? '' : ' · no .dockerignore'
  return [
    '## The repository now',
    `- Dockerfile: ${dockerfile ? `${dockerfile} (${port})${ignoreFile}` : 'none yet'}`,
    `- Compose file: ${compose ? composeSummary(compose) : 'none'}`,
    `- .env.example: ${envExample ? `${envExample.file} (${envExample.keys.length} variables)` : 'none yet'}`,
  ].join('\n')
}

/** "compose.yaml (services: web [built here] :3000, db [postgres:16])" */
function composeSummary({ file, services }: NonNullable<RepoFacts['compose']>): string {
  // A compose file that couldn't be read arrives as empty text and may yield no services; its name
  // is still worth telling.
  return services.length ? `${file} (services: ${services.map(serviceSummary).join(', ')})` : file
}

function serviceSummary({ name, build, image, ports }: ComposeService): string {
  // Ports [3000, 9229] become " :3000,9229".
  const portList = ports.length ? ` :${ports.join(',')}` : ''
  // Checked before the image: in a compose file that gives both, `image` is merely the name for
  // what is built.
  if (build) return `${name} [built here]${portList}`
  return image ? `${name} [${image}]${portList}` : `${name}${portList}`
}

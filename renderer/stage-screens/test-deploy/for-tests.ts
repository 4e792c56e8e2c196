/** What stage 08 shows of itself from the setup to the approval, for the tests of its screen. */
import type { DeployStepKey, StepLine } from '../../../main/deploy/records'
import type { SetupView } from '../../../main/stages/common/deploying/setup/records'
import type {
  DeployChatMessage,
  DeployFacts,
  DeployStepView,
  Diagnosis,
  Stage08View,
} from '../../../main/stages/test-deploy/records'
import { APPROVED, ago, runOf, stageOf, untouched } from '../for-tests'

/**
 * The URL, the proxy step, the setup, the facts and the environment all take the host name from
 * here. The DNS texts and the certificate check write their names out, so they have to be changed
 * along with it.
 */
const ADDRESS = 'tidewatch-test.halden.example'
const URL = `https://${ADDRESS}`
/**
 * The label and address of the host are written out again in FACTS, and the address also in the
 * proxy texts. These have to agree with this one.
 */
const HOST = 'halden-test (10.20.0.12)'

/**
 * The order matters: stepsAt decides by position what has succeeded, and its list of durations
 * follows the same order. The outcomes below also count on six steps, with start_container as the
 * third, as in “stopped at step 3 of 6”.
 */
const STEPS: [DeployStepKey, label: string, toolId: string, tool: string, detail: string][] = [
  ['build_image', 'Build image', 'docker', 'Docker', 'halden/tidewatch:9c3e07b · linux/amd64'],
  ['push', 'Transfer image to test host', 'docker', 'Docker', `Built on ${HOST}: nothing to send`],
  ['start_container', 'Start container on test host', 'docker', 'Docker', `${HOST} · port 20417 → 3000`],
  [
    'configure_proxy',
    'Configure proxy host',
    'nginx_proxy_manager',
    'Nginx Proxy Manager',
    `${ADDRESS} → 10.20.0.12:20417`,
  ],
  [
    'create_dns',
    'Create DNS record',
    'cloudflare',
    'Cloudflare',
    'CNAME tidewatch-test → proxy.halden.example',
  ],
  ['smoke_test', 'Smoke test', 'playwright', 'Playwright', 'GET / and /health expect 200'],
]

/**
 * The position of a line becomes its seconds, so the first is at 14:06:00 and the third at
 * 14:06:02. The times rise in the order of the arguments, and don't depend on the clock.
 */
export const linesOf = (...lines: [level: StepLine['level'], text: string][]): StepLine[] =>
  lines.map(([level, text], index) => ({ t: `14:06:${String(index).padStart(2, '0')}`, level, text }))

/**
 * The steps of a deployment that has got to the step `at`. Those before it have succeeded. Those after it are still pending, or skipped
 * if `at` has failed. `more` are further fields of that step.
 */
export function stepsAt(
  at: DeployStepKey | 'end',
  status: DeployStepView['status'] = 'pending',
  more: Partial<DeployStepView> = {},
): DeployStepView[] {
  // For 'end' this is 6, one past the last index, so every step has succeeded and neither status
  // nor more is used. A key that STEPS lacks gives -1: then no step is done or current, and all
  // get the later status.
  const currentIndex = at === 'end' ? STEPS.length : STEPS.findIndex(([key]) => key === at)
  // Only a failure skips what follows. After a running or pending step the later ones are still to
  // come.
  const laterStatus = status === 'failed' ? 'skipped' : 'pending'

  // For stepsAt('start_container', 'failed') the current index is 2: steps 0 and 1 have succeeded,
  // step 2 has failed, and steps 3 to 5 are skipped.
  function statusAt(index: number): DeployStepView['status'] {
    if (index < currentIndex) return 'succeeded'
    return index === currentIndex ? status : laterStatus
  }

  return STEPS.map(([key, label, toolId, tool, detail], index) => {
    // Only finished steps get a duration, from a list that runs parallel to STEPS. A step added
    // there needs a duration here, as the exclamation mark hides a missing one from the type
    // check. The six add up to 105 seconds, which is the duration of the run in live. In failed,
    // the first two and the 151 seconds of the third make its 224.
    const isDone = index < currentIndex
    // A skipped step loses its detail, while a pending one keeps it and so still tells what it is
    // going to do.
    const isSkipped = index > currentIndex && laterStatus === 'skipped'
    // The further fields are spread last, so they win over the defaults, such as the empty lines
    // or the missing duration. For all other steps the condition is false, and spreading false
    // adds nothing.
    return {
      key,
      label,
      toolId,
      tool,
      detail: isSkipped ? null : detail,
      status: statusAt(index),
      durationMs: isDone ? [72_000, 1000, 18_000, 2000, 3000, 9000][index]! : null,
      startedAt: index <= currentIndex ? ago(4) : null,
      error: null,
      likelyCauses: [],
      lines: [],
      ...(index === currentIndex && more),
    }
  })
}

/**
 * The setup that view08 uses unless told otherwise. Its container port has to differ from the 8080
 * that diagnosisOf suggests, because SetupChange strikes out an old value only where its text
 * differs from the new one. The steps and the preflight speak of 3000 as well.
 */
export const SETUP: SetupView = {
  hostname: ADDRESS,
  containerPort: 3000,
  forwardHost: null,
  dnsTarget: null,
  proxied: false,
  smokePaths: ['/', '/health'],
  dockerfile: null,
  composeFile: null,
  composeService: null,
  envKeys: ['DATABASE_URL'],
  derivedKeys: [],
  buildOn: 'host',
  ports: [],
  extraHosts: [],
  vercelTeam: null,
  vercelProject: null,
  githubActionsWorkflow: null,
}

/**
 * Agrees with SETUP in the host name and the port 3000. The host port 20417, which the steps show,
 * lies within autoHostPorts. The null entries leave out Compose, Vercel and GitHub Actions.
 */
export const FACTS: DeployFacts = {
  host: { label: 'halden-test', address: '10.20.0.12', user: 'deploy' },
  proxyManager: { url: 'https://proxy.halden.example', host: 'proxy.halden.example' },
  cloudflare: true,
  playwright: true,
  dockerfile: 'Dockerfile',
  exposedPort: 3000,
  suggestedHostname: ADDRESS,
  compose: null,
  envExample: null,
  autoHostPorts: [20_000, 29_999],
  vercel: null,
  githubActions: null,
}

/**
 * A connected tool that was used two minutes ago, unless more says otherwise. The status needs its
 * literal type: as a plain string it wouldn't fit the view's tools.
 */
const tool = (toolId: string, name: string, more: Partial<Stage08View['tools'][number]> = {}) => ({
  toolId,
  name,
  status: 'connected' as const,
  lastUsedAt: ago(2),
  since: null,
  tokenExpiry: null,
  optional: false,
  ...more,
})
/**
 * The numbers given to ago are minutes, as userMessage names them: 1500 is 25 hours back, and
 * -8600 lies almost six days ahead, which is when Cloudflare's token expires. In unreachable, the
 * docker entry is replaced by a copy, so this list stays as it is for the other states.
 */
const TOOLS: Stage08View['tools'] = [
  tool('docker', 'Docker'),
  tool('nginx_proxy_manager', 'Nginx Proxy Manager', { lastUsedAt: ago(1500) }),
  tool('cloudflare', 'Cloudflare', { status: 'token_expiring', tokenExpiry: ago(-8600) }),
  tool('playwright', 'Playwright', { lastUsedAt: ago(1500), optional: true }),
]

/**
 * The version that was live before the fourth deployment. The list of deployments, the environment
 * and the rollback target of live share it, so they can't disagree about it.
 */
const OLD = { version: '4f2a91c', at: '2026-03-04T16:40:00Z' }
/**
 * The newest comes first, and recentWith relies on that when it puts the fourth deployment on top.
 * Only dep_3 is live here; recentWith turns it into a replaced one as soon as the fourth is live.
 */
const RECENT: Stage08View['recent'] = [
  { id: 'dep_3', ...OLD, state: 'live', phase: null, rollbackOf: null },
  {
    id: 'dep_2',
    version: 'b81d20e',
    at: '2026-03-02T11:15:00Z',
    state: 'replaced',
    rollbackOf: null,
    phase: { number: 2, name: 'Warnings' },
  },
  {
    id: 'dep_1',
    version: '77ac5f1',
    at: '2026-02-26T09:52:00Z',
    state: 'replaced',
    rollbackOf: null,
    phase: { number: 1, name: 'Tides' },
  },
]

/**
 * Overrides are spread last, so a state gives only what differs, such as its status and last run.
 * The result is a whole stage: a state that sets stage again loses what an earlier one had put
 * into it.
 */
const stage = (more: Parameters<typeof stageOf>[1] = {}) =>
  stageOf(8, {
    tools: ['docker', 'nginx_proxy_manager', 'cloudflare', 'playwright'],
    gateMode: 'approval',
    ...more,
  })

/** The steps, and how many of them there are of each status. */
export function stepsWithCounts(steps: DeployStepView[]): Pick<Stage08View, 'steps' | 'counts'> {
  // The counts are taken from the steps themselves, so the two can't drift apart. For a failure at
  // start_container they are 2 done, 1 failed and 3 skipped. Spread the result as a whole: a state
  // that passes only steps to view08 keeps the default counts, with all six pending.
  const count = (status: DeployStepView['status']) => steps.filter(step => step.status === status).length
  return {
    steps,
    counts: {
      done: count('succeeded'),
      failed: count('failed'),
      skipped: count('skipped'),
      running: count('running'),
      pending: count('pending'),
    },
  }
}

/**
 * Builds a state in layers: the untouched stage 8, then the defaults of an idle screen with a
 * setup, then more, which wins. The merge is shallow, so a caller that changes one field of
 * environment has to spread the rest of it. runs and rollbackTargets follow from run and
 * rollbackTarget, as lists of one or none, unless more brings its own. A state written as a spread
 * of another one doesn't pass through here, so nothing is derived again for it.
 */
export function view08(more: Partial<Stage08View> = {}): Stage08View {
  return {
    ...untouched(8),
    stage: stage(),
    runs: more.run ? [more.run] : [],
    phase: 'idle',
    route: 'docker',
    approves: null,
    deployment: null,
    ...stepsWithCounts(stepsAt('build_image')),
    problem: null,
    outcome: null,
    production: null,
    environment: {
      hostname: ADDRESS,
      url: null,
      live: null,
      pending: null,
      host: HOST,
      container: null,
      proxy: null,
      dns: null,
    },
    tools: TOOLS,
    recent: [],
    config: SETUP,
    configProblem: null,
    facts: FACTS,
    rollbackTarget: null,
    retryFrom: null,
    input: { name: 'Build-result.md', approved: true },
    gateReasons: [],
    runFailure: null,
    checkout: '~/Plovin/tidewatch',
    early: false,
    pendingPhase: null,
    phaseDeploys: [],
    diagnosis: null,
    agent: { messages: [], working: null, undeployed: null },
    preflight: null,
    wasCanceled: false,
    rollbackTargets: more.rollbackTarget ? [more.rollbackTarget] : [],
    autoFix: { enabled: false, attempts: 0, max: 3, active: null, trail: [] },
    ...more,
  }
}

/**
 * The fourth deployment, still in progress. The id dep_4 ties it to the preflight, the diagnosis
 * and the top entry of the recent list, so an override of it has to reach those too. Give result
 * and finishedAt together: a deployment that has ended needs both, as in failed and live.
 */
const deploymentOf = (
  more: Partial<NonNullable<Stage08View['deployment']>> = {},
): NonNullable<Stage08View['deployment']> => ({
  id: 'dep_4',
  version: '9c3e07b',
  commit: '9c3e07b1d5e6f7a8b9c0d1e2f3a4b5c6d7e8f9a0',
  image: 'halden/tidewatch:9c3e07b',
  result: 'in_progress',
  rollbackTo: null,
  automatic: false,
  phase: null,
  createdAt: ago(6),
  finishedAt: null,
  ...more,
})

// ── Before there is anything ─────────────────────────────────────────────────────────────────────────────────────

export const locked = view08({ phase: 'locked', early: true, config: null, input: null })
/**
 * Only the setup is missing. The facts are there already, with a suggested host name and the
 * exposed port.
 */
export const unset = view08({ phase: 'setup', config: null })
/**
 * The plain defaults: there is a setup, but no deployment yet, nothing is live, and all six steps
 * are pending.
 */
export const idle = view08()
/**
 * The run is queued, so the steps are still the pending ones of the defaults. The spread of the
 * first recent entry gives only phase and rollbackOf, since the other fields are replaced. The
 * list holds just this one deployment.
 */
export const waiting = view08({
  phase: 'waiting',
  stage: stage({ status: 'queued' }),
  run: runOf(14, { status: 'queued' }),
  deployment: deploymentOf(),
  recent: [{ ...RECENT[0]!, id: 'dep_4', version: '9c3e07b', at: ago(6), state: 'waiting' }],
})

// ── A deployment ─────────────────────────────────────────────────────────────────────────────────────────────────

const preflight: NonNullable<Stage08View['preflight']> = {
  deploymentId: 'dep_4',
  at: ago(6),
  needs: [],
  checks: [
    { key: 'host', label: 'Test host', status: 'ok', detail: `${HOST} answers, with 41 GB free` },
    { key: 'host_ports', label: 'Host ports', status: 'ok', detail: '20417 is free' },
    { key: 'proxy', label: 'Nginx Proxy Manager', status: 'ok', detail: 'proxy.halden.example answers' },
    { key: 'dns', label: 'Cloudflare', status: 'ok', detail: 'The zone halden.example can be edited' },
    { key: 'tls', label: 'HTTPS', status: 'ok', detail: 'A certificate covers *.halden.example' },
    { key: 'variables', label: 'Variables', status: 'fixed', detail: 'APP_URL follows the test address' },
    { key: 'port', label: 'Container port', status: 'ok', detail: '3000, as the Dockerfile exposes' },
  ],
}
/** What all deployments here have in common: it is the project’s fourth, and an earlier version is live meanwhile. */
const fourthDeployment = {
  preflight,
  run: runOf(14),
  stage: stage({ status: 'running', lastRunId: 'run_14' }),
  rollbackTarget: { deploymentId: 'dep_2', version: 'b81d20e', at: '2026-03-02T11:15:00Z' },
}
/**
 * The state while the fourth deployment is under way: the earlier version is live on port 20416,
 * and the new container gets 20417. That is why both can exist at once, and why a failure leaves
 * the old one reachable. Other states spread this object and change pending; live also moves the
 * container and the proxy to 20417.
 */
const environment: Stage08View['environment'] = {
  hostname: ADDRESS,
  url: URL,
  live: OLD,
  host: HOST,
  container: 'healthy · :20416',
  pending: { version: '9c3e07b', state: 'deploying', tone: 'default' },
  proxy: { value: '→ 10.20.0.12:20416', tone: 'default' },
  dns: { value: 'CNAME → proxy.halden.example', tone: 'default' },
}
/** The list of deployments, with the fourth in this state on top. */
const recentWith = (state: Stage08View['recent'][number]['state']): Stage08View['recent'] => [
  { id: 'dep_4', version: '9c3e07b', at: ago(2), state, phase: null, rollbackOf: null },
  ...RECENT.map(entry => (state === 'live' ? { ...entry, state: 'replaced' as const } : entry)),
]

/** The image is being built. */
export const running = view08({
  ...fourthDeployment,
  phase: 'running',
  working: { since: ago(1), activity: 'Building the image…', step: 'build_image' },
  deployment: deploymentOf(),
  environment,
  recent: recentWith('running'),
  gateReasons: ['Wait for the deployment to finish.'],
  ...stepsWithCounts(
    stepsAt('build_image', 'running', {
      startedAt: ago(1),
      lines: linesOf(
        ['cmd', `docker build --platform linux/amd64 -t halden/tidewatch:9c3e07b .`],
        ['dim', '#7 [build 2/6] COPY package.json package-lock.json ./'],
        ['dim', '#8 [build 3/6] RUN npm ci'],
        ['warn', '#8 12.41 npm warn deprecated glob@10.4.5'],
        ['info', '#8 31.07 added 412 packages in 29s'],
        ['dim', '#9 [build 4/6] COPY . .'],
      ),
    }),
  ),
})

/** The application was closed while the container was started. */
export const interrupted = view08({
  ...fourthDeployment,
  phase: 'interrupted',
  deployment: deploymentOf(),
  recent: recentWith('running'),
  environment: { ...environment, pending: { version: '9c3e07b', state: 'interrupted', tone: 'warning' } },
  ...stepsWithCounts(stepsAt('start_container', 'running')),
  gateReasons: ['A successful test deployment is required.'],
  outcome: {
    tone: 'warning',
    title: 'Deployment interrupted at step 3 of 6',
    body: 'The app quit while it ran. Resume picks it up there; 4f2a91c stays live meanwhile.',
    onward: null,
  },
})

/**
 * The step's error, the last line of its log and the title of the problem all use this text, so a
 * test may find it more than once on the screen.
 */
const ERROR = 'Nothing answers on port 3000 inside the container.'

/** Nobody has looked for the reason yet. */
export const failed = view08({
  ...fourthDeployment,
  phase: 'failed',
  retryFrom: 'start_container',
  recent: recentWith('failed'),
  stage: stage({ status: 'failed', lastRunId: 'run_14' }),
  run: runOf(14, { status: 'failed', durationMs: 224_000, finishedAt: ago(2) }),
  deployment: deploymentOf({ result: 'failed', finishedAt: ago(2) }),
  environment: { ...environment, pending: { version: '9c3e07b', state: 'not routed', tone: 'danger' } },
  ...stepsWithCounts(
    stepsAt('start_container', 'failed', {
      durationMs: 151_000,
      error: ERROR,
      likelyCauses: [
        'The app listens on another port than 3000.',
        'It listens on localhost only: let it listen on 0.0.0.0.',
        'It needs longer than two minutes to start: see https://docs.halden.example/start.',
      ],
      lines: linesOf(
        ['cmd', 'docker run -d --name plovin-tidewatch-test-9c3e07b -p 20417:3000 halden/tidewatch:9c3e07b'],
        ['retry', 'Waiting for plovin-tidewatch-test-9c3e07b to answer… 120 s'],
        ['error', ERROR],
      ),
    }),
  ),
  gateReasons: ['A successful test deployment is required.'],
  problem: {
    toolId: null,
    reachable: true,
    title: `Start container on test host failed: ${ERROR}`,
    body: 'The app listens on another port than 3000.',
  },
  outcome: {
    tone: 'warning',
    title: 'Deployment stopped at step 3 of 6',
    body: 'Nothing was exposed. The previous test deployment (4f2a91c) is still live.',
    onward: 'Retry from step 3 to go on.',
  },
})

/**
 * A finished diagnosis of the step at which failed has stopped. The step key has to match: for any
 * other step, Diagnosis offers a new investigation instead of showing this one. The two fixes
 * cover both ways of applying one: the first changes the setup and gets a button, the second has a
 * patch to the code, which makes Result speak of a new commit. Overrides replace whole fields, so
 * a given list of fixes isn't merged with these.
 */
export const diagnosisOf = (more: Partial<Diagnosis> = {}): Diagnosis => ({
  deploymentId: 'dep_4',
  step: 'start_container',
  failedAt: null,
  status: 'done',
  startedAt: ago(2),
  finishedAt: ago(1),
  agent: 'claude_code',
  model: 'Claude Code · claude-sonnet-5',
  costUsd: 0.21,
  activity: null,
  trail: [],
  confidence: 'high',
  raw: null,
  error: null,
  summary: 'The app listens on port 8080; the setup says 3000.',
  rootCause: 'Phase 3 gave the server a fixed port. The Dockerfile and the setup kept the old one.',
  evidence: [
    'server/listen.ts:12 listens on 8080',
    'Dockerfile:31 exposes 3000',
    'GET 127.0.0.1:20417/ → no answer',
  ],
  fixes: [
    {
      title: 'Use the port that the app listens on',
      where: 'setup',
      detail: '',
      files: [],
      patch: null,
      setup: { containerPort: 8080 },
      commands: [],
    },
    {
      title: 'Expose the same port in the image',
      where: 'code',
      detail: '',
      files: ['Dockerfile'],
      patch: '--- a/Dockerfile\n+++ b/Dockerfile\n@@ -31 +31 @@\n-EXPOSE 3000\n+EXPOSE 8080',
      setup: null,
      commands: [],
    },
  ],
  ...more,
})

/**
 * The findings have to be emptied one by one, because diagnosisOf fills them in for a finished
 * investigation. With the status running, the screen shows the activity and the trail instead of a
 * result. No automatic fix is active in failed, so the investigation has its own Stop button.
 */
export const investigating: Stage08View = {
  ...failed,
  diagnosis: diagnosisOf({
    status: 'running',
    startedAt: ago(1),
    finishedAt: null,
    summary: null,
    rootCause: null,
    confidence: null,
    evidence: [],
    fixes: [],
    costUsd: 0,
    activity: 'Reads server/listen.ts',
    trail: ['Read Dockerfile', 'Grep "listen(" in server/', 'Read server/listen.ts'],
  }),
}

/** An agent has found out why. */
export const diagnosed: Stage08View = { ...failed, diagnosis: diagnosisOf() }

/**
 * The sender is set before more is spread, so more can replace it; agentMessage depends on that. A
 * larger minutesAgo is earlier, so a conversation is listed with falling numbers.
 */
const userMessage = (
  id: string,
  minutesAgo: number,
  text: string,
  more: Partial<DeployChatMessage> = {},
) => ({
  id,
  at: ago(minutesAgo),
  text,
  from: 'user' as const,
  ...more,
})
/**
 * Reuses userMessage and turns the sender into the agent through its last argument. The caller's
 * own fields come after the model and the cost, so they can clear both, as the first answer in
 * heard does with a null model and a cost of 0.
 */
const agentMessage = (id: string, minutesAgo: number, text: string, more: Partial<DeployChatMessage> = {}) =>
  userMessage(id, minutesAgo, text, {
    from: 'agent',
    model: 'Claude Code · claude-sonnet-5',
    costUsd: 0.12,
    ...more,
  })

/** The user has talked to the agent about a failure: code and setup have changed, and wait for a deployment. */
export const talked: Stage08View = {
  ...diagnosed,
  agent: {
    working: null,
    undeployed: { sha: '51c0ffee5d0e4b7f9a86c2d13f0b7e4a9c8d6e21', setup: true, rebuild: true },
    messages: [
      userMessage('m1', 9, 'What does this deployment need to pass?'),
      agentMessage(
        'm2',
        8,
        'The app has to answer on the port of the setup.\nIt listens on 8080; the setup says 3000.',
      ),
      userMessage('m3', 6, 'Use 8080 everywhere.\nSMTP_URL=«secret»'),
      agentMessage('m4', 5, 'The image exposes 8080 now, and the setup has it as well.', {
        kind: 'changed',
        change: {
          setup: [{ field: 'Container port', before: '3000', after: '8080' }],
          commit: {
            sha: '51c0ffee5d0e4b7f9a86c2d13f0b7e4a9c8d6e21',
            branch: 'main',
            files: 1,
            subject: 'fix(deploy): expose the port that the server listens on, as the setup has it',
            additions: 1,
            deletions: 1,
            pushed: true,
            pushError: null,
            keptOn: null,
          },
        },
        variables: [
          { name: 'TIDES_API_KEY', why: 'The forecasts come from tides.example.', set: false },
          { name: 'SMTP_URL', why: null, set: true },
        ],
        commands: ['docker network create tidewatch', 'docker volume ls'],
      }),
    ],
  },
}

/** The application itself has asked, and the agent has read what the product prints: its change waits for the user. */
export const heard: Stage08View = {
  ...diagnosed,
  agent: {
    working: null,
    undeployed: { sha: '7be11a0c', setup: false, rebuild: true },
    messages: [
      userMessage('m1', 7, 'The deployment failed at “Start container on test host”. Mend it.', {
        by: 'plovin',
      }),
      agentMessage(
        'm2',
        6,
        'The server waits for the database now. The proxy could lead to the host’s own name.',
        {
          kind: 'blocked',
          heard: true,
          costUsd: 0,
          model: null,
          suggested: { forwardHost: 'db.halden.example' },
          change: {
            setup: [],
            commit: {
              sha: '7be11a0c',
              subject: 'fix: wait for the database',
              branch: 'main',
              files: 2,
              additions: 14,
              deletions: 3,
              pushed: false,
              pushError: null,
              keptOn: 'plovin/stage-08-agent-20260305140700',
            },
          },
        },
      ),
      userMessage('m3', 4, 'Then give it more time.'),
      agentMessage('m4', 3, 'The agent stopped without an answer.', { kind: 'failed' }),
      userMessage('m5', 2, 'Try it again.'),
      agentMessage('m6', 1, 'Stopped. Nothing was changed.', { kind: 'stopped', costUsd: 0 }),
    ],
  },
}

/** The agent works on a request. */
export const talking: Stage08View = {
  ...diagnosed,
  agent: {
    undeployed: talked.agent.undeployed,
    messages: [...talked.agent.messages, userMessage('m5', 1, 'Give the HEALTHCHECK time to start')],
    working: {
      since: ago(1),
      activity: 'Edit Dockerfile',
      trail: [
        'Read Dockerfile',
        'Grep "HEALTHCHECK" in docs/',
        'The start takes forty seconds.',
        'Edit Dockerfile',
      ],
    },
  },
}

/** The host has no room left, and a variable is missing. */
export const blocked: Stage08View = {
  ...failed,
  retryFrom: 'build_image',
  preflight: {
    ...preflight,
    checks: preflight.checks.map(check => {
      // Each changed check is a new object, because the other states share the same preflight. The
      // order of the seven checks stays, and a check is found by its key, not by its position.
      if (check.key === 'host') {
        return { ...check, status: 'fail', detail: `${HOST} has 0.4 GB left: free some room, then retry` }
      }
      // The two names in the detail are those listed under needs below, and have to be changed
      // together with them. A missing variable is a warning, while the full disk is what fails the
      // step.
      if (check.key === 'variables') {
        return {
          ...check,
          label: 'Variables to set',
          status: 'warn',
          detail: 'TIDES_API_KEY and SMTP_URL aren’t set',
        }
      }
      // The other five checks stay as they are, so the failure and the warning stand among passed
      // ones.
      return check
    }),
    needs: [
      { name: 'TIDES_API_KEY', example: 'get-one-at-tides.example' },
      { name: 'SMTP_URL', example: null },
    ],
  },
  ...stepsWithCounts(
    stepsAt('build_image', 'failed', {
      error: `Before deploying: ${HOST} has 0.4 GB left.`,
      lines: linesOf(['error', `Before deploying: ${HOST} has 0.4 GB left.`]),
    }),
  ),
  outcome: {
    tone: 'warning',
    title: 'Deployment stopped at step 1 of 6',
    body: 'Nothing was exposed. The previous test deployment (4f2a91c) is still live.',
    onward: 'Retry from step 1 to go on.',
  },
}

/** The test host doesn’t answer. */
export const unreachable: Stage08View = {
  ...failed,
  problem: {
    toolId: 'docker',
    reachable: false,
    title: 'Docker is unreachable (ETIMEDOUT 10.20.0.12:22)',
    body: 'The same integration has been failing since 14:03 today. Cloudflare and Playwright are healthy.',
  },
  tools: TOOLS.map(each =>
    each.toolId === 'docker' ? { ...each, status: 'unreachable', since: ago(9) } : each,
  ),
}

/** The failure gets mended without anybody’s doing. */
export const fixing: Stage08View = {
  ...failed,
  autoFix: {
    enabled: true,
    attempts: 2,
    max: 3,
    active: { since: ago(1), activity: 'Claude Code changes server/listen.ts' },
    trail: [
      {
        step: 'start_container',
        source: 'port-mismatch',
        title: 'Container port 3000 → 8080',
        detail: 'The log says “listening on 8080”.',
        outcome: 'applied',
        at: ago(4),
      },
      {
        step: 'start_container',
        source: 'agent',
        title: 'Asked for TIDES_API_KEY',
        detail: '',
        outcome: 'asked',
        at: ago(2),
      },
    ],
  },
}

/** What the smoke test of the live version printed. */
export const SMOKE_LOG = linesOf(
  ['ok', 'GET / → 200'],
  ['ok', 'GET /health → 200'],
  ['ok', 'The home page renders'],
)

/**
 * The fourth deployment has gone live and waits for approval. What follows the spread of
 * fourthDeployment replaces its run, its stage and its rollback target, so the order counts. The
 * rollback target is now dep_3, the version just replaced. The list of targets is given in full,
 * as view08 would derive only one, and RollbackDialog shows its choice of versions only from two
 * on. The environment has nothing pending any more.
 */
export const live = view08({
  ...fourthDeployment,
  phase: 'live',
  ...stepsWithCounts(stepsAt('end')),
  recent: recentWith('live'),
  stage: stage({ status: 'needs_review', lastRunId: 'run_14' }),
  run: runOf(14, { status: 'needs_review', durationMs: 105_000, finishedAt: ago(2) }),
  approves: { what: '9c3e07b', mark: 'deployment-4' },
  deployment: deploymentOf({ result: 'succeeded', finishedAt: ago(2) }),
  rollbackTarget: { deploymentId: 'dep_3', ...OLD },
  rollbackTargets: [
    { deploymentId: 'dep_3', ...OLD },
    { deploymentId: 'dep_2', version: 'b81d20e', at: '2026-03-02T11:15:00Z' },
  ],
  environment: {
    ...environment,
    live: { version: '9c3e07b', at: ago(2) },
    pending: null,
    container: 'healthy · :20417',
    proxy: { value: '→ 10.20.0.12:20417', tone: 'success' },
  },
  outcome: {
    tone: 'success',
    title: '9c3e07b is live',
    body: 'Passed its smoke test at 14:07.',
    onward: 'Approve it to unlock the next stage.',
  },
})

/**
 * Built on live, so the deployment, the environment and the rollback targets stay the same. There
 * is nothing left to approve, hence approves is null, and the outcome that asked for the approval
 * is gone.
 */
export const approved: Stage08View = {
  ...live,
  phase: 'approved',
  approves: null,
  stage: stage(APPROVED),
  outcome: null,
}

/** A merged phase is looked at before the product is tested. */
export const preview: Stage08View = {
  ...live,
  early: true,
  run: null,
  approves: null,
  stage: stage(),
  deployment: { ...live.deployment!, phase: { number: 2, name: 'Warnings' } },
  gateReasons: ['Approve stage 07 · Testing first: previews of merged phases don’t approve this stage.'],
  outcome: {
    tone: 'success',
    title: 'Phase 2 · Warnings is live (9c3e07b)',
    body: 'Passed its smoke test at 14:07.',
    onward: null,
  },
}

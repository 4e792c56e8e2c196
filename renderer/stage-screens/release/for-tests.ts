/** What stage 10 shows of itself from the setup to a rollback, for the tests of its screen. */
import type { DeployStepKey } from '../../../main/deploy/records'
import type {
  PreflightRow,
  ProductionConfig,
  ReleaseStepView,
  ReleaseView,
  Stage10View,
} from '../../../main/stages/release/records'
import { APPROVED, ago, runOf, stageOf, untouched } from '../for-tests'

/**
 * The step texts, the pre-flight rows, the configuration and the outcomes below take the address
 * from here, so a change reaches them together. The exceptions are the `hostname` of each
 * `previous`, which is typed out and has to be changed along with it.
 */
const ADDRESS = 'tidewatch.halden.example'
/**
 * Stands for an address that has been released to. Views from before the first release set `url`
 * to null instead, and the gate card then leaves out its link to production.
 */
const URL = `https://${ADDRESS}`
const HOST = '10.20.0.20'

/**
 * The part of a step that stays the same however far a release gets. Status, duration, error and
 * likely causes depend on the progress, so `stepsAt` adds them for Docker and `onVercel` for
 * Vercel.
 */
type Known = Pick<ReleaseStepView, 'key' | 'label' | 'toolId' | 'tool' | 'detail'>

/**
 * Takes the tool first and the step second, so that neighbouring steps of one tool needn’t repeat
 * its id and name: `docker('push', …)` yields a step with `toolId` "docker" and `tool` "Docker".
 */
const by =
  (toolId: string, tool: string) =>
  (key: DeployStepKey, label: string, detail: string): Known => ({ key, label, toolId, tool, detail })

const docker = by('docker', 'Docker')
const vercel = by('vercel', 'Vercel')
/**
 * Shared by both lists of steps, as each ends with a smoke test, whatever the way to production.
 */
const smokeTest = by('playwright', 'Playwright')

/**
 * The order matters: `stepsAt` tells done from waiting by the position here, and its list of
 * durations has one number for each position. The outcomes that say “step 6 of 6” count on six
 * entries with the smoke test last. Ports, smoke paths and the migration command in the texts are
 * the ones in `CONFIG`.
 */
const STEPS = [
  docker('build_image', 'Pull image on the production host', `halden/tidewatch:9c3e07b on ${HOST}`),
  docker('push', 'Run migrations', 'npm run migrate inside a one-off container'),
  docker(
    'start_container',
    'Start new container next to the live one',
    'plovin-tidewatch-production-9c3e07b · port 24016 or 24017 · wait until healthy',
  ),
  by('nginx_proxy_manager', 'Nginx Proxy Manager')(
    'configure_proxy',
    'Switch the proxy to the new container',
    `${ADDRESS} → the new container, only once it’s healthy`,
  ),
  by('cloudflare', 'Cloudflare')(
    'create_dns',
    'Point the production name at the proxy',
    `${ADDRESS} → proxy.halden.example · proxied`,
  ),
  smokeTest(
    'smoke_test',
    'Smoke test the production URL',
    `GET / and /health on ${ADDRESS} · the home page in a browser`,
  ),
]

/**
 * The counterpart of `STEPS` for the Vercel route. `stepsAt` doesn’t look in here, so these steps
 * get their status from `onVercel`, where all of them are pending.
 */
const VERCEL_STEPS = [
  vercel(
    'vercel_project',
    'Set the production variables',
    'tidewatch · 12 production variables (the test environment’s)',
  ),
  vercel(
    'vercel_deploy',
    'Build on Vercel',
    'Commit 9c3e07b built for production · serves nothing until it answers',
  ),
  vercel(
    'vercel_domain',
    'Move the name to the new deployment',
    `${ADDRESS} → the new deployment, only once it answers`,
  ),
  smokeTest(
    'smoke_test',
    'Smoke test the production URL',
    `GET / on ${ADDRESS} · the home page in a browser`,
  ),
]

/**
 * The steps when the release is `at` one of them: null before it begins, "end" after the last. All before that one are done, all behind it
 * wait, or were left out after a failure.
 */
export function stepsAt(
  at: DeployStepKey | 'end' | null,
  status: ReleaseStepView['status'] = 'pending',
  more: Partial<ReleaseStepView> = {},
): ReleaseStepView[] {
  // Turns `at` into an index that every step is compared with. For "configure_proxy" it is 3:
  // steps 0 to 2 succeeded, step 3 gets `status` and `more`, steps 4 and 5 are pending, or skipped
  // if `status` is "failed". Null gives -1 and "end" gives 6, so no step is the current one and
  // `more` goes unused. A key that `STEPS` lacks also gives -1 and looks like a release that
  // hasn’t begun.
  const place = at === null ? -1 : at === 'end' ? STEPS.length : STEPS.findIndex(({ key }) => key === at)
  return STEPS.map((step, index) => ({
    ...step,
    status:
      index < place
        ? 'succeeded'
        : index === place
          ? status
          : status === 'failed'
            ? ('skipped' as const)
            : ('pending' as const),
    durationMs: index < place ? [14_000, 6000, 21_000, 2000, 3000, 9000][index]! : null,
    error: null,
    likelyCauses: [],
    ...(index === place && more),
  }))
}

/**
 * A row that passed and asks nothing, unless `more` says otherwise: it is spread last, so its
 * fields win over the defaults and even over the three positional arguments.
 */
const rowOf = (
  key: PreflightRow['key'],
  label: string,
  detail: string,
  more: Partial<PreflightRow> = {},
): PreflightRow => ({
  key,
  label,
  detail,
  passed: true,
  toolId: null,
  stageNumber: null,
  source: 'plovin',
  asks: null,
  ...more,
})

/**
 * Every row passes here. `blocked` derives its list from this one and swaps the Cloudflare row,
 * which it finds by its key, so that key has to stay.
 */
const PREFLIGHT: PreflightRow[] = [
  rowOf('image_signed_scanned', 'Tested image', '9c3e07b passed the test environment · on 10.20.0.12'),
  rowOf('validation_approved', 'Validation', 'Validation-report.md approved · 09:12 UTC', {
    source: 'api',
  }),
  rowOf('migrations_reviewed', 'Migrations', '1 migration in this release, validated in stage 09'),
  rowOf(
    'rollback_target_kept',
    'Rollback target',
    `4f2a91c is live: it stays on ${HOST} for 7 days after the switch`,
  ),
  rowOf('cloudflare_token_valid', 'Cloudflare access', 'Cloudflare answers with the grant on this computer'),
  rowOf(
    'dns_tunnel_ready',
    'Way to the production address',
    `${ADDRESS} → Nginx Proxy Manager · TLS on Nginx Proxy Manager and at Cloudflare’s edge`,
  ),
]

/**
 * One object that is shared by the views which don’t replace `config`. A test that needs other
 * values should spread it into a new object, since a change in place would show up in the other
 * views too.
 */
export const CONFIG: ProductionConfig = {
  hostname: ADDRESS,
  dnsTarget: 'proxy.halden.example',
  dnsTargetFrom: 'test',
  defaultDnsTarget: 'proxy.halden.example',
  proxied: true,
  smokePaths: ['/', '/health'],
  migrationCommand: 'npm run migrate',
  extraHosts: [],
  containerPort: 3000,
  ports: [],
  autoHostPorts: [24_016, 24_017],
}

/**
 * A finished, successful release by default, with `finishedAt` equal to `createdAt`. A release
 * that is still under way therefore has to override both `result` and `finishedAt`, as `NEW` does.
 * The number only goes into the id: 11 becomes "dep_11".
 */
export const releaseOf = (
  number: number,
  version: string,
  createdAt: string,
  more: Partial<ReleaseView> = {},
): ReleaseView => ({
  deploymentId: `dep_${number}`,
  version,
  called: null,
  createdAt,
  image: `halden/tidewatch:${version}`,
  result: 'succeeded',
  rollbackOf: null,
  by: 'mbr_ines1234',
  finishedAt: createdAt,
  ...more,
})

/**
 * The version that is live in the default view. In `inProduction` it moves on to be the rollback
 * target, and in `rolledBack` its version is live again.
 */
const OLD = releaseOf(11, '4f2a91c', ago(4400))
/**
 * The rollback target of the default view, released by another member than the other two.
 */
const OLDER = releaseOf(8, 'b81d20e', ago(14_000), { by: 'mbr_rui12345' })
/**
 * The release under way, with the version of the tested image. The views after its end copy it
 * with another `result` and a `finishedAt`, and leave this object as it is.
 */
const NEW = releaseOf(14, '9c3e07b', ago(3), { result: 'in_progress', finishedAt: null })

/**
 * Stage 10 with the tools of the Docker route. `more` comes last, so a `tools` list in it replaces
 * this one whole and isn’t merged with it, which the views of the other routes rely on.
 */
const stage = (more: Parameters<typeof stageOf>[1] = {}) =>
  stageOf(10, {
    tools: ['docker', 'nginx_proxy_manager', 'cloudflare', 'playwright'],
    gateMode: 'approval',
    ...more,
  })

/**
 * Reduces a release to what `production.live` holds. `at` is the time when the release was created
 * and not when it finished: for `OUT` that is `ago(3)`, not `ago(1)`.
 */
const live = ({ version, called, createdAt, by }: ReleaseView) => ({ version, called, at: createdAt, by })

/** The first release has gone out, and the next one could. */
export function view10(more: Partial<Stage10View> = {}): Stage10View {
  // `more` is spread last and only one level deep: a `production` or `stage` in it replaces the
  // default whole, so callers give complete objects. `runs` is the one field derived from `more`,
  // holding its run or nothing. Views made by spreading a finished view skip this function, and
  // have to set `runs` themselves if they change `run`.
  return {
    ...untouched(10),
    stage: stage({ status: 'needs_review' }),
    runs: more.run ? [more.run] : [],
    nextRunNumber: 52,
    phase: 'ready',
    route: 'docker',
    approves: { what: '9c3e07b', mark: 'test-deployment-4' },
    upstream: {
      number: 9,
      name: 'Automated validation',
      status: 'done',
      kind: 'validation',
      artifactName: 'Validation-report.md',
    },
    image: {
      name: 'halden/tidewatch:9c3e07b',
      version: '9c3e07b',
      deploymentId: 'dep_13',
      commit: '9c3e07b1d5e6f7a8b9c0d1e2f3a4b5c6d7e8f9a0',
    },
    testUrl: 'https://tidewatch-test.halden.example',
    preflight: PREFLIGHT,
    preflightPassed: true,
    stopsFirst: null,
    checking: false,
    steps: stepsAt(null),
    deployment: OLD,
    production: {
      hostname: ADDRESS,
      url: URL,
      live: live(OLD),
      health: 'healthy',
      host: HOST,
      noWayBack: null,
      previous: {
        version: OLDER.version,
        deploymentId: OLDER.deploymentId,
        until: ago(-5800),
        hostname: 'tidewatch.halden.example',
      },
    },
    releases: [OLD, OLDER],
    lastRollback: null,
    config: CONFIG,
    configProblem: null,
    variables: {
      own: ['DATABASE_URL', 'OAUTH_CLIENT_ID', 'OAUTH_CLIENT_SECRET', 'SMTP_URL'],
      inherited: ['LOG_LEVEL', 'NODE_ENV', 'TIDES_API_KEY', 'PUBLIC_URL'],
      changes: ['PUBLIC_URL follows the production address'],
    },
    differences: { changed: ['TIDES_API_KEY added', 'ports changed'], testStores: [] },
    redeploy: null,
    testHostname: 'tidewatch-test.halden.example',
    releaseNotes: {
      version: 'v1.5.0',
      updatedAt: ago(30),
      body: '- Warnings arrive an hour before the tide\n- A harbour can be shared with its crew\n\n* The map works without a connection',
      drafted: 'Drafted by Claude Code from PRODUCT.md and the commits since the live release',
    },
    draftingNotes: false,
    notesError: null,
    featuresDoc: 'PRODUCT.md',
    channel: '#tidewatch on Slack',
    summary: { features: 4, phases: 2, migrations: 1, scenariosPassed: 31 },
    schedule: null,
    postValidation: null,
    blockers: [],
    outcome: null,
    leftovers: [],
    ...more,
  }
}

/**
 * Later views borrow its upstream stage, image, approval and differences while the module loads,
 * so it has to be declared before them.
 */
export const ready = view10()

// ── Before the first release ─────────────────────────────────────────────────────────────────────────────────────

const nothing: Partial<Stage10View> = {
  deployment: null,
  releases: [],
  differences: null,
  production: {
    hostname: ADDRESS,
    url: null,
    live: null,
    previous: null,
    noWayBack: null,
    health: 'unknown',
    host: HOST,
  },
}

/**
 * `nothing` is spread first, so that the fields below it win. `production` is then given a second
 * time to take away the address as well, because without a configuration there is none. Spreading
 * `nothing.production` keeps its other fields, which a bare `{ hostname: null }` would lose.
 */
export const locked = view10({
  ...nothing,
  phase: 'locked',
  stage: stage(),
  config: null,
  variables: null,
  approves: null,
  upstream: { ...ready.upstream!, status: 'needs_review' },
  preflight: [],
  preflightPassed: false,
  image: null,
  testUrl: null,
  releaseNotes: null,
  blockers: ['Approve stage 09 first.'],
  production: { ...nothing.production!, hostname: null },
})
/**
 * The stage before is approved and the image is there, as in the default view, but nobody has
 * given an address yet. The release notes are still being drafted, so `releaseNotes` is null while
 * `draftingNotes` is true.
 */
export const unset = view10({
  ...nothing,
  phase: 'setup',
  config: null,
  variables: null,
  releaseNotes: null,
  draftingNotes: true,
  production: { ...nothing.production!, hostname: null },
  approves: null,
  blockers: ['Set up the production address first.'],
})
/**
 * Set up and ready, with nothing in production. The phase stays "ready" from the default view, and
 * as `live` is null, the gate card leaves out its words about a rollback.
 */
export const first = view10(nothing)
/**
 * One row fails and the others keep passing. `map` builds a new list with a new row, so
 * `PREFLIGHT` stays whole for the other views. The blocker repeats the label and the detail of
 * that row, so the three texts have to change together.
 */
export const blocked = view10({
  phase: 'blocked',
  preflight: PREFLIGHT.map(row =>
    row.key === 'cloudflare_token_valid'
      ? { ...row, passed: false, toolId: 'cloudflare', detail: 'The grant on this computer has expired.' }
      : row,
  ),
  preflightPassed: false,
  approves: null,
  blockers: ['Cloudflare access: The grant on this computer has expired.'],
})

/** The next iteration is being built, and the last release is still in production. */
export const nextIteration = view10({
  phase: 'locked',
  stage: stage(),
  approves: null,
  image: null,
  preflight: [],
  preflightPassed: false,
  upstream: { ...ready.upstream!, status: 'not_started' },
  blockers: ['Approve stage 09 (Automated validation) first.'],
})

// ── At a time ────────────────────────────────────────────────────────────────────────────────────────────────────

export const scheduled = view10({
  phase: 'scheduled',
  schedule: {
    id: 'sch_1',
    at: ago(-240),
    version: '9c3e07b',
    createdAt: ago(20),
    overdue: false,
    options: { postReleaseNotes: true, runFullValidation: true, keepOldContainer24h: true },
  },
})
/**
 * The same schedule with its time in the past. Both `at` and `overdue` are set, since the flag is
 * plain data here and nothing works it out from the time.
 */
export const overdue = view10({
  phase: 'scheduled',
  schedule: { ...scheduled.schedule!, at: ago(90), overdue: true },
})

// ── A release ────────────────────────────────────────────────────────────────────────────────────────────────────

const begun: Partial<Stage10View> = {
  run: runOf(52),
  stage: stage({ status: 'running', lastRunId: 'run_52' }),
  approves: null,
  deployment: NEW,
  releases: [NEW, OLD, OLDER],
}

/**
 * The third step runs: the two before it succeeded after 14 and 6 seconds, the three behind it are
 * pending. `working.step` names the same step as `stepsAt`, and `working.activity` repeats its
 * label, so they have to be changed together.
 */
export const running = view10({
  ...begun,
  phase: 'running',
  steps: stepsAt('start_container', 'running'),
  working: {
    since: ago(1),
    activity: 'Start new container next to the live one',
    step: 'start_container',
    kind: 'deploy',
  },
})
/** On another computer. */
export const elsewhere: Stage10View = {
  ...running,
  working: null,
  elsewhere: { number: 2, device: 'Desk', memberId: 'mbr_rui12345', quietMs: 20_000 },
}
/**
 * Both `working.kind` and `deployment.rollbackOf` mark it as a rollback. The header goes by the
 * first and needs the second only when `working` is missing.
 */
export const rollingBack = view10({
  ...begun,
  phase: 'running',
  steps: stepsAt('configure_proxy', 'running'),
  deployment: { ...NEW, version: 'b81d20e', rollbackOf: 'b81d20e' },
  working: { since: ago(1), activity: 'Rolling back…', step: 'configure_proxy', kind: 'rollback' },
})
/** The application was closed while the container was started. */
export const interrupted = view10({
  ...begun,
  phase: 'interrupted',
  steps: stepsAt('start_container', 'running'),
})
/** After the address was switched. */
export const halfWay: Stage10View = {
  ...interrupted,
  steps: stepsAt('smoke_test', 'running'),
  leftovers: [
    {
      text: `${ADDRESS} was pointed at 9c3e07b.`,
      byHand: `In Nginx Proxy Manager, forward ${ADDRESS} to ${HOST}, port 24016.`,
      command: null,
    },
  ],
}

/**
 * The error of the failed smoke test. The outcomes of `failed` and `stuck` tell of the same
 * answer, a 500 from /health, in words of their own.
 */
const ERROR = `GET /health answered 500 on ${ADDRESS}.`

/**
 * `begun` clears `approves`, so it is put back here: after a failure the same version can be
 * approved again. The failed release is in `deployment` and at the head of `releases` with the
 * same values. `production` is left at its default, with 4f2a91c live and healthy, which is what
 * the outcome says.
 */
export const failed = view10({
  ...begun,
  phase: 'failed',
  stage: stage({ status: 'failed', lastRunId: 'run_52' }),
  approves: ready.approves,
  run: runOf(52, { status: 'failed' }),
  deployment: { ...NEW, result: 'failed', finishedAt: ago(1) },
  releases: [{ ...NEW, result: 'failed', finishedAt: ago(1) }, OLD, OLDER],
  steps: stepsAt('smoke_test', 'failed', {
    durationMs: 41_000,
    error: ERROR,
    likelyCauses: [
      'A variable that only production has is missing or wrong.',
      'The database that it is given can’t be reached from the production host.',
    ],
  }),
  outcome: {
    tone: 'danger',
    title: 'Deployment stopped at step 6 of 6',
    body: 'GET /health answered 500. Visitors may have seen 9c3e07b for a moment: 4f2a91c is live again.',
  },
})

/** The proxy didn't answer when the last version was to be put back. */
export const stuck: Stage10View = {
  ...failed,
  production: { ...failed.production, live: live(NEW), health: 'degraded' },
  outcome: {
    tone: 'danger',
    title: 'Deployment stopped at step 6 of 6',
    body: `GET /health answered 500. ${ADDRESS} couldn’t be put back: Nginx Proxy Manager didn’t answer.`,
  },
  leftovers: [
    {
      text: `${ADDRESS} still leads to 9c3e07b.`,
      byHand: `In Nginx Proxy Manager, let the proxy host ${ADDRESS} forward to ${HOST}:24016.`,
      command: null,
    },
    {
      text: 'The container of 4f2a91c is stopped.',
      byHand: `Start it on ${HOST}:`,
      command: 'docker start plovin-tidewatch-production-4f2a91c',
    },
  ],
}

/**
 * Fits the failed smoke test: the home page answers, /health doesn’t. `as const` keeps each
 * `level` a literal such as "ok", where a plain array would widen it to string.
 */
export const SMOKE_LOG = [
  { t: '14:06:01', level: 'ok', text: 'GET / → 200' },
  { t: '14:06:02', level: 'error', text: 'GET /health → 500' },
] as const

// ── In production ────────────────────────────────────────────────────────────────────────────────────────────────

const OUT = { ...NEW, result: 'succeeded', finishedAt: ago(1) } as const

/**
 * `stepsAt('end')` marks all six steps as done, and their durations add up to the run’s: 14 + 6 +
 * 21 + 2 + 3 + 9 = 55 seconds. Everything has moved up by one: the new release is live, and `OLD`
 * is the rollback target in the place of `OLDER`.
 */
export const inProduction = view10({
  ...begun,
  phase: 'live',
  steps: stepsAt('end'),
  differences: null,
  stage: stage({ ...APPROVED, lastRunId: 'run_52' }),
  run: runOf(52, { status: 'done', durationMs: 55_000, finishedAt: ago(1) }),
  deployment: OUT,
  releases: [OUT, OLD, OLDER],
  production: {
    hostname: ADDRESS,
    url: URL,
    live: live(OUT),
    health: 'healthy',
    host: HOST,
    noWayBack: null,
    previous: {
      version: OLD.version,
      deploymentId: OLD.deploymentId,
      until: ago(-5800),
      hostname: 'tidewatch.halden.example',
    },
  },
  redeploy: { version: OUT.version, deploymentId: OUT.deploymentId, changed: [], isFromHere: true },
  outcome: {
    tone: 'success',
    title: '9c3e07b is in production',
    body: `${ADDRESS} switched with no downtime. The previous release stays available for a rollback for 7 days.`,
  },
  postValidation: { status: 'running', passed: 12, total: 31, note: null },
})

/** The setup is another one than the live version was started with, and a newer version has passed the tests. */
export const outdated: Stage10View = {
  ...inProduction,
  image: { ...ready.image!, version: '51c0ffe', name: 'halden/tidewatch:51c0ffe', deploymentId: 'dep_15' },
  approves: { what: '51c0ffe', mark: 'test-deployment-6' },
  differences: ready.differences,
  redeploy: { ...inProduction.redeploy!, changed: ['SMTP_URL added', 'extra hosts changed'] },
  postValidation: {
    status: 'failed',
    passed: 29,
    total: 31,
    note: 'Failed on production: harbour-share, map',
  },
}

/**
 * The rollback is a release of its own at the head of the list, and the one that it undid follows
 * as "rolled_back". That one gets the id dep_12, because the rollback has kept dep_14 from `OUT`
 * and the ids in the list have to differ. `previous` is null, so no further rollback is on offer.
 */
export const rolledBack: Stage10View = {
  ...inProduction,
  deployment: { ...OUT, version: '4f2a91c', rollbackOf: '4f2a91c' },
  releases: [
    { ...OUT, version: '4f2a91c', rollbackOf: '4f2a91c' },
    { ...OUT, deploymentId: 'dep_12', result: 'rolled_back' },
    OLD,
  ],
  production: { ...inProduction.production, live: { ...live(OUT), version: '4f2a91c' }, previous: null },
  lastRollback: { version: '4f2a91c', by: 'Ines Moreau', at: ago(1) },
  outcome: {
    tone: 'warning',
    title: 'Rolled back to 4f2a91c',
    body: `4f2a91c is live again on ${ADDRESS}.`,
  },
  postValidation: null,
}

// ── Other ways to production ─────────────────────────────────────────────────────────────────────────────────────

export const onVercel = view10({
  route: 'vercel',
  stage: stage({ status: 'needs_review', tools: ['vercel', 'playwright'] }),
  steps: VERCEL_STEPS.map(step => ({
    ...step,
    status: 'pending',
    durationMs: null,
    error: null,
    likelyCauses: [],
  })),
  image: { ...ready.image!, name: 'vercel:tidewatch' },
})
/**
 * The image has no commit, so the header falls back to its version, 9c3e07b. `variables` is null,
 * as it is before the setup, although this view has a configuration.
 */
export const onActions = view10({
  route: 'github_actions',
  stage: stage({ tools: ['github_actions', 'cloudflare'] }),
  variables: null,
  image: { ...ready.image!, name: 'github-actions:deploy.yml', commit: null },
})

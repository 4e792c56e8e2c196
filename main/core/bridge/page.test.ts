/*
 * Checks the page's side of the bridge against the channel tables, with a port of mocks in place
 * of the real connection. `openBridge` builds a fresh bridge on such a port, and `wiring` calls
 * each operation once to see which channel it uses. The expected channel comes from
 * `NAMED_OTHERWISE` or else from `channelByRule`, so an operation whose name breaks the rule needs
 * an entry there. The remaining tests look at the arguments passed on and at how subscriptions
 * begin and end.
 */
import { expect, test, vi } from 'vitest'
import type { BridgePort } from '../../shell/types'
import { channelTables } from './channels'
import bridge from './page'

type Operation = (...args: unknown[]) => unknown

function openBridge() {
  const listeners = new Map<string, Set<(value: unknown) => void>>()
  const port = {
    invoke: vi.fn(async (channel: string) => `answer of ${channel}`),
    send: vi.fn(),
    on: vi.fn((channel: string, run: (value: unknown) => void) => {
      // A set keeps the same function only once. Subscribing one listener twice therefore gives
      // two calls only if the bridge wraps it in a new function each time, which the last test
      // relies on.
      const all = listeners.get(channel) ?? new Set()
      listeners.set(channel, all.add(run))
      return () => void all.delete(run)
    }),
  } satisfies BridgePort
  const push = (channel: string, value?: unknown) => {
    for (const run of listeners.get(channel) ?? []) run(value)
  }
  return { plovin: bridge(port, 'linux'), port, push }
}

/** Every operation of the bridge, as "namespace.operation" ("getAppInfo" at the top), with the channel that it uses. */
function wiring() {
  const { plovin, port } = openBridge()
  // Objects are namespaces and functions are operations at the top; any other value on the bridge
  // is left out.
  const operations = Object.entries(plovin).flatMap(([name, value]): [string, Operation][] => {
    if (typeof value === 'object') {
      return Object.entries(value).map(([key, run]) => [`${name}.${key}`, run as Operation])
    }
    if (typeof value === 'function') return [[name, value as Operation]]
    return []
  })
  return operations.map(([name, run]) => {
    // Forgets the calls of the operation before, so that `used` holds those of this one alone.
    vi.clearAllMocks()
    // One empty function serves all: a subscription takes it as its listener, and other operations
    // pass it on as a plain argument. The port must be called before the operation returns, as the
    // calls are counted right after.
    run(() => {})
    const used = Object.entries(port).flatMap(([kind, mock]) =>
      mock.mock.calls.map(([channel]) => ({ name, kind, channel })),
    )
    expect(used, name).toHaveLength(1)
    return used[0]!
  })
}

const kebab = (name: string) => name.replace(/[A-Z]/g, letter => `-${letter.toLowerCase()}`)

/** Operations whose channel doesn't follow from their name. */
const NAMED_OTHERWISE: Record<string, string> = {
  getAppInfo: 'app:info',
  pickDirectory: 'dialog:pick-directory',
  openDocs: 'app:open-docs',
  keepsSecrets: 'app:keeps-secrets',
  keptTexts: 'app:kept-texts',
  keepText: 'app:keep-text',
  'auth.signInWithPassword': 'auth:sign-in-password',
  'auth.signInWithGoogle': 'auth:sign-in-google',
  'auth.signInWithPasskey': 'auth:sign-in-passkey',
  'auth.signInWithMicrosoft': 'auth:sign-in-microsoft',
  'auth.discoverSso': 'auth:sso-discover',
  'auth.signInWithSso': 'auth:sign-in-sso',
  'auth.sendPasswordReset': 'auth:password-reset',
  'auth.twoFactorChallenge': 'auth:2fa-challenge',
  'auth.twoFactorVerify': 'auth:2fa-verify',
  'auth.twoFactorResend': 'auth:2fa-resend',
  'workspace.remove': 'workspace:remove-member',
  'workspace.resend': 'workspace:resend-invite',
  'connectivity.onChange': 'connectivity:changed',
  'deepLinks.takePendingInvite': 'deep-links:take-invite',
  'deepLinks.takePendingRun': 'deep-links:take-run',
  'pipeline.onStageGit': 'pipeline:stage-git-event',
  'pipeline.onPipelineFile': 'pipeline:pipeline-file-event',
  'stage01.editDocument': 'pipeline:stage01-edit',
  'stage04.importDesign': 'pipeline:stage04-import',
  'templates.exportYaml': 'templates:exportYaml',
  'templates.importYaml': 'templates:importYaml',
  'comments.onChanged': 'comments:event',
  'team.reportPresence': 'team:presence',
  'team.markRead': 'team:read',
  'agenticTeam.onTalkActivity': 'agentic-team:activity',
  'notifications.prefs': 'notifications:get-prefs',
  'notifications.inbox': 'notifications:get-inbox',
  'notifications.onInboxChange': 'notifications:inbox-changed',
  'mcpServer.status': 'mcp-server:get',
  'remoteSupport.onChange': 'remote-support:changed',
  'updates.onChange': 'updates:changed',
}

/**
 * "workspace.onAccessLost" gives "workspace:access-lost", and "stage07.state" gives
 * "stage07:state". Stages 1 to 6 share the pipeline's prefix, so "stage01.onState" gives
 * "pipeline:stage01-event".
 */
function channelByRule(operation: string): string {
  const [area = '', action = ''] = operation.split('.')
  const name = action === 'onState' ? 'event' : kebab(action).replace(/^on-/, '')
  return /^stage0[1-6]$/.test(area) ? `pipeline:${area}-${name}` : `${kebab(area)}:${name}`
}

test('every operation reaches the channel that its name says, and every channel is reached once', () => {
  const wires = wiring()
  for (const { name, kind, channel } of wires) {
    expect(channel, name).toBe(NAMED_OTHERWISE[name] ?? channelByRule(name))
    // Names and kinds must agree both ways: whatever subscribes is called `on…`, and nothing else
    // is.
    expect(kind === 'on', name).toBe(/\.on[A-Z]/.test(name))
  }

  const channels = Object.values(channelTables).flatMap(table => Object.values(table))
  // Comparing sorted lists rather than sets also catches a channel that two operations use,
  // besides one that none reaches.
  expect(wires.map(wire => wire.channel).sort()).toEqual([...channels].sort())
})

test('arguments travel in order, absent ones absent, four of them with a default', async () => {
  const { plovin, port } = openBridge()
  expect(await plovin.vault.rotate('sec_1', { value: 'x' })).toBe('answer of vault:rotate')
  void plovin.stage07.state('prj_1')
  void plovin.pipeline.listStageRuns('prj_1', 3)
  void plovin.pipeline.startIteration('prj_1')
  void plovin.pipeline.pipelineFileState('prj_1')
  expect(port.invoke.mock.calls).toEqual([
    ['vault:rotate', 'sec_1', { value: 'x' }],
    ['stage07:state', 'prj_1'],
    ['pipeline:list-stage-runs', 'prj_1', 3, null],
    ['pipeline:start-iteration', 'prj_1', false],
    ['pipeline:pipeline-file-state', 'prj_1', false],
  ])
  // The fourth default is the workspace, sent as null. A message goes out by `send` and returns
  // nothing to wait for.
  expect(plovin.metrics.activity('prj_1', 3, 60)).toBeUndefined()
  expect(port.send).toHaveBeenCalledWith('metrics:activity', 'prj_1', 3, 60, null)
})

test('each subscription stands alone, even of the same listener, and hears the value only', () => {
  const { plovin, push } = openBridge()
  const listener = vi.fn()
  const leave = plovin.connectivity.onChange(listener)
  plovin.connectivity.onChange(listener)
  push('connectivity:changed', { online: false })
  expect(listener.mock.calls).toEqual([[{ online: false }], [{ online: false }]])
  leave()
  push('connectivity:changed', { online: true })
  // Two calls from the first push and one from the second: `leave` ended its own subscription and
  // not the other.
  expect(listener).toHaveBeenCalledTimes(3)

  const lost = vi.fn()
  plovin.workspace.onAccessLost(lost)
  push('workspace:access-lost')
  expect(lost.mock.calls).toEqual([[undefined]])
})

/*
 * Checks who is found for a stage, what is reported as lacking, and the words and the click that
 * go with it. Small builders make fragments of the map of tools, which the tests spread together
 * and hand to `whoCan` or `blockingTools`. Two of the tests change their map between expectations,
 * so the order of their steps matters.
 */
import { expect, test } from 'vitest'
import type { StageKind } from './stage-kinds'
import { blockingTools, lackText, mendOf, type ToolHere, whoCan } from './who-can'

const CLAUDE = { claude_code: { status: 'connected', installed: true } } as const
const CHATGPT = { chatgpt: { status: 'connected', installed: true } } as const
const away = (toolId: string) => ({ [toolId]: { status: 'disconnected', installed: false } as const })
/**
 * Spread first in the rows below, so that `CLAUDE` or `CHATGPT` after it replaces its entry. Tools
 * it doesn't name stay unknown, and unknown holds nobody up.
 */
const NOBODY = { ...away('claude_code'), ...away('opencode'), ...away('chatgpt'), ...away('pen_dev') }
const gateway = (images: boolean) => ({
  plovin_platform: { status: null, models: { chat: true, images } } as const,
})
/**
 * Called without agents it gives an empty list, which means that no agent has the commands. That
 * differs from a missing `worksIn`, which counts as having them.
 */
const vask = (...worksIn: ('claude_code' | 'opencode')[]) => ({ vask: { status: null, worksIn } as const })

test.each<[StageKind, readonly string[], Record<string, ToolHere>, string[]]>([
  ['premise', ['claude_code', 'vask'], { ...CLAUDE, ...vask('claude_code') }, []],
  ['premise', ['claude_code', 'vask'], { ...CLAUDE, ...vask('opencode') }, ['vask not_installed']],
  [
    'premise',
    ['claude_code', 'vask'],
    { ...NOBODY, ...vask() },
    ['claude_code not_connected', 'vask not_installed'],
  ],
  ['features', ['claude_code'], {}, []],
  ['visual_identity', ['chatgpt'], { ...NOBODY, ...CHATGPT, ...gateway(false) }, []],
  ['visual_identity', ['claude_code'], { ...NOBODY, ...CHATGPT, ...gateway(false) }, []],
  ['visual_identity', ['chatgpt'], { ...NOBODY, ...CLAUDE, ...gateway(true) }, []],
  ['visual_identity', ['chatgpt'], { ...NOBODY, ...CLAUDE, ...gateway(false) }, ['chatgpt no_images']],
  ['visual_identity', ['chatgpt'], { ...NOBODY, ...gateway(true) }, ['chatgpt not_connected']],
  ['screen_flow', ['pen_dev'], { ...NOBODY, ...CLAUDE }, ['pen_dev not_installed']],
  ['screen_flow', ['pen_dev'], CLAUDE, []],
  ['testing', ['semgrep'], NOBODY, []],
  ['deploy_production', ['docker'], NOBODY, []],
])('a stage of the kind %s with %j: %j lacks %j', (kind, tools, here, lacks) => {
  const found = whoCan({ number: 1, kind, tools }, new Map(Object.entries(here))).lacks
  expect(found.map(({ toolId, why }) => `${toolId} ${why}`)).toEqual(lacks)
})

test('a logo of the user’s own needs nobody who draws, and a design in Figma no Pen.dev', () => {
  const here = new Map<string, ToolHere>(Object.entries({ ...NOBODY, ...CLAUDE, ...gateway(false) }))
  const lacksOf = (stage: object) => whoCan({ number: 1, tools: ['chatgpt'], ...stage }, here).lacks
  expect(lacksOf({ kind: 'visual_identity', hasLogo: true })).toEqual([])
  expect(lacksOf({ kind: 'visual_identity', mode: 'brand_kit' })).toEqual([])
  expect(lacksOf({ kind: 'screen_flow', mode: 'import' })).toEqual([])
  // Until here Figma wasn't in the map, and unknown passed as present. An explicit false takes
  // that way off, so the missing Pen.dev counts again.
  here.set('figma', { status: null, installed: false })
  expect(lacksOf({ kind: 'screen_flow', mode: 'import' })).toMatchObject([{ toolId: 'pen_dev' }])
})

test('a limit says until when, and where it can be tested', () => {
  // A time without a zone is read as local time and formatted as local time, so the expected "3:00
  // AM" holds wherever the test runs.
  const limit = { toolId: 'claude_code', why: 'over_limit', until: '2030-07-01T03:00:00' } as const
  expect(lackText(limit)).toBe(
    'Claude Code is over its usage limit until Jul 1, 3:00 AM, and nobody else here is set up to take over. Go on after that, or connect another agent in Integrations.',
  )
  expect(mendOf(limit)).toEqual({ open: 'integrations', toolId: 'claude_code' })
  expect(mendOf({ toolId: 'vask', why: 'not_installed' })).toEqual({ open: 'install', toolId: 'vask' })
})

test('the VASK commands are missing in the agent that would do the work', () => {
  const here = new Map<string, ToolHere>(
    Object.entries({ ...CLAUDE, opencode: { status: null, installed: true }, ...vask() }),
  )
  const missing = () =>
    whoCan({ number: 1, kind: 'premise', tools: ['claude_code', 'vask'] }, here).lacks.map(lackText)
  expect(missing()).toEqual([expect.stringContaining('aren’t installed in Claude Code')])
  // OpenCode is installed and now stands in for Claude Code. Since it can begin at once, it is the
  // one awaited, and the commands are looked for there.
  here.set('claude_code', { status: 'connected', installed: false })
  expect(missing()).toEqual([expect.stringContaining('aren’t installed in OpenCode')])
  // Nobody can do it yet: the agent that the user is asked to connect will.
  for (const [toolId, tool] of Object.entries(NOBODY)) here.set(toolId, tool)
  // OpenCode is still the pick, but it isn't installed either, so `awaitedAgent` goes back to
  // Claude Code. Its own lack comes first, then the commands.
  expect(missing()).toEqual([
    expect.stringContaining('Claude Code isn’t connected yet'),
    expect.stringContaining('aren’t installed in Claude Code'),
  ])
})

test('a stage waits for its tools in trouble, never for one that notifies', () => {
  const statuses = {
    slack: 'unreachable',
    docker: 'connected',
    cloudflare: 'token_expiring',
    ssh: 'unreachable',
  } as const
  const statusOf = (toolId: string) => statuses[toolId as keyof typeof statuses]
  const tools = ['slack', 'github', 'docker', 'ssh', 'cloudflare']
  // Slack is left out as a notifier, GitHub because it has no status, Docker because it is
  // connected. The rest follow the order of `tools`, not of `statuses`.
  expect(blockingTools({ number: 8, tools }, statusOf)).toEqual([
    { toolId: 'ssh', name: 'SSH', status: 'unreachable' },
    { toolId: 'cloudflare', name: 'Cloudflare', status: 'token_expiring' },
  ])
  // The design stages have other ways.
  expect(blockingTools({ number: 3, tools }, statusOf)).toEqual([])
})

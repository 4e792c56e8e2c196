/*
 * Checks how the dispatcher treats support calls: how many run at once, what is refused or stopped
 * midway, how large an answer may be and what is hidden in it. `desk` builds a dispatcher around a
 * made-up session; a test sends calls in, answers the started tools through `runs` and compares
 * what was sent. Refusals of a new call are sent within `call` itself, but a tool's answer arrives
 * later, so a test has to wait for it. The activity list outlives a dispatcher and is therefore
 * cleared before each test.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { SupportGroup } from '../records'
import { clearSupportActivity, listSupportActivity } from './activity'
import { createDispatcher } from './dispatcher'
import type { ResultFrame, SupportGroups } from './protocol'
import { type SupportCall, type SupportTool, SupportToolError } from './tool'

beforeEach(clearSupportActivity)

const text = (length: number) => ({ type: 'text', text: 'x'.repeat(length) })

/** Each call waits until the test answers it. */
function desk(given: { limits?: object; run?: SupportTool['run'] } = {}) {
  const runs: {
    args: unknown
    call: SupportCall
    answer(content: unknown): void
    fail(error: unknown): void
  }[] = []
  const frames: ResultFrame[] = []
  // The dispatcher asks for `groups` and `allowed` anew at each check, so a test can change them
  // while calls are open.
  const groups: SupportGroups = { diagnostics: true, pipeline: true, screenshot: true, code: true }
  const allowed = new Set(['p1', 'p2'])
  const tool = (name: string, group: SupportGroup, more: Partial<SupportTool> = {}): SupportTool => ({
    name,
    group,
    description: '',
    inputSchema: { type: 'object', properties: { limit: { type: 'integer' } } },
    run:
      given.run ??
      ((args, call) =>
        new Promise((resolve, reject) => {
          runs.push({ args, call, answer: content => resolve(content as never), fail: reject })
        })),
    ...more,
  })
  const summarize = ({ path }: Record<string, unknown>) => `Read  ${path}\n password="hunter2hunter2"`
  const catalog = [
    tool('logs_tail', 'diagnostics'),
    tool('screenshot', 'screenshot'),
    tool('read', 'code', { summarize }),
  ]
  const dispatcher = createDispatcher({
    catalog: () => catalog,
    groups: () => groups,
    isProjectAllowed: id => allowed.has(id),
    allowedProjects: () => [],
    send: frame => frames.push(frame),
    limits: () => given.limits ?? {},
    onActivity: () => {},
  })
  const call = (id: string, name = 'logs_tail', args = {}) =>
    dispatcher.handle({ t: 'call', id, tool: name, args })
  const answers = () =>
    frames.map(frame => `${frame.id} ${frame.ok ? 'ok' : `${frame.error.code}: ${frame.error.message}`}`)
  const answered = (count: number) => vi.waitFor(() => expect(frames).toHaveLength(count))
  return { dispatcher, runs, frames, groups, allowed, call, answers, answered }
}

test('runs four calls at a time, each answered once', async () => {
  const { dispatcher, runs, call, answers, answered } = desk()
  // Calls 1 to 4 start, 5 and 6 wait. The second 1 and 6 have ids that are still open, so they are
  // dropped without an answer.
  for (const id of ['1', '2', '3', '4', '5', '6', '1', '6']) call(id)
  expect(dispatcher.pending).toEqual({ running: 4, queued: 2 })
  runs[1]?.answer([text(1)])
  await answered(1)
  expect(dispatcher.pending).toEqual({ running: 4, queued: 1 })
  dispatcher.cancel('6')
  dispatcher.cancel('3')
  dispatcher.cancel('unknown')
  expect(runs[2]?.call.signal.aborted).toBe(true)
  // Call 3 was already answered when it was cancelled, so this result is ignored. `abortAll` then
  // stops 1, 4 and 5 without a frame, and 7 isn't accepted any more.
  runs[2]?.answer([text(1)])
  dispatcher.abortAll()
  call('7')
  runs[0]?.answer([text(1)])
  await new Promise(resolve => setImmediate(resolve))
  expect(answers()).toEqual([
    '2 ok',
    '6 cancelled: The call was cancelled.',
    '3 cancelled: The call was cancelled.',
  ])
  // Newest first: 6, 3 and the three calls stopped by `abortAll` are the five cancelled ones, and
  // 2 came before them. Calls that were dropped leave no entry.
  expect(listSupportActivity().map(({ outcome, error }) => error ?? outcome)).toEqual([
    ...Array(5).fill('cancelled'),
    'ok',
  ])
})

test('refuses what isn’t offered, allowed or well asked', () => {
  const { groups, call, answers } = desk()
  groups.screenshot = false
  call('1', 'rm -rf')
  call('2', 'nothing')
  call('3', 'screenshot')
  call('4', 'logs_tail', { limit: 'all' })
  call('5', 'read', { projectId: 'p3', path: 'a.ts' })
  expect(answers()).toEqual([
    '1 unknown_tool: This app has no such tool. Call support_list_tools for the ones it offers.',
    '2 unknown_tool: This app has no such tool. Call support_list_tools for the ones it offers.',
    '3 permission_off: Screenshots are off on this computer.',
    '4 invalid_args: "limit" must be an integer.',
    '5 permission_off: This project’s files aren’t shared on this computer.',
  ])
  const denied = { at: expect.any(String), outcome: 'denied', error: 'permission_off' }
  // Only the call of a code tool has a summary. It is made before the project is checked, so a
  // refused call also shows what was asked for.
  expect(listSupportActivity()).toEqual([
    { ...denied, tool: 'read', group: 'code', summary: 'Read a.ts password="[redacted]"' },
    {
      at: expect.any(String),
      tool: 'logs_tail',
      group: 'diagnostics',
      outcome: 'error',
      error: 'invalid_args',
    },
    { ...denied, tool: 'screenshot', group: 'screenshot' },
  ])
})

test('what the user switches off stops at once, also what waits and what is already found', async () => {
  const { dispatcher, runs, groups, allowed, call, answers, answered } = desk()
  call('1', 'read', { projectId: 'p1' })
  call('2', 'read', { projectId: 'p2' })
  for (const id of ['3', '4', '5', '6']) call(id, 'screenshot')
  allowed.delete('p1')
  // Stopping call 1 frees a place, in which call 5 starts at once. So only 6 still waits when
  // `groupOff` runs; it is refused first, as the queue goes before the running calls, and no
  // further tool starts.
  dispatcher.projectsChanged()
  expect(answers()).toEqual(['1 permission_off: This project’s files aren’t shared on this computer.'])
  groups.screenshot = false
  const begun = runs.length
  dispatcher.groupOff('screenshot')
  expect([runs.length, answers().slice(1)]).toEqual([
    begun,
    ['6', '3', '4', '5'].map(id => `${id} permission_off: Screenshots are off on this computer.`),
  ])
  // Without `groupOff`, call 2 keeps running; its finished result is held back by the check after
  // the run.
  groups.code = false
  runs[1]?.answer([text(1)])
  await answered(6)
  expect(answers()[5]).toBe('2 permission_off: Reading project files is off on this computer.')
})

const TOO_LARGE =
  'too_large: The result is larger than the tunnel allows (40,000 characters per text block, 3 text blocks, 1 MiB per frame). Ask for less: a smaller limit, a narrower path or the next cursor.'
const picture = (data: string) => ({ type: 'image', mimeType: 'image/png', data })

// The first case is exactly at the limits, with three blocks of 40,000 characters. The empty
// pictures are too many by number alone. The large one has 1,048,576 characters of data, so the
// JSON around it takes it over 1 MiB.
test.each([
  ['three full blocks', [text(40_000), text(40_000), text(40_000)], 'ok'],
  ['a fourth text', [text(1), text(1), text(1), text(1)], TOO_LARGE],
  ['a long text', [text(40_001)], TOO_LARGE],
  ['17 pictures', Array(17).fill(picture('')), TOO_LARGE],
  ['a large picture', [picture('A'.repeat(1024 * 1024))], TOO_LARGE],
  ['a picture that is none', [picture('<svg>')], 'internal_error: The tool failed on this computer.'],
  ['no list', 'text', 'internal_error: The tool failed on this computer.'],
])('%s', async (_, content, answer) => {
  const { call, answers, answered } = desk({ run: () => content as never })
  call('1')
  await answered(1)
  expect(answers()).toEqual([`1 ${answer}`])
})

test('no secret leaves, neither in an answer nor in a refusal, and nothing of an unexpected failure', async () => {
  const secret = `ghp_${'a1'.repeat(12)}`
  const { runs, frames, call, answered } = desk({ limits: { maxFrameBytes: 400 } })
  for (const id of ['1', '2', '3', '4']) call(id)
  runs[0]?.answer([{ type: 'text', text: `token ${secret}`, more: secret }])
  // The secret is hidden before the text is cut: 23 characters of replacement, a space, 475 x and
  // “…” make 500.
  runs[1]?.fail(new SupportToolError('not_found', `${secret} ${'x'.repeat(600)}`))
  runs[2]?.fail(new Error(secret))
  // The text alone has 400 bytes, so the frame around it goes over the limit set above.
  runs[3]?.answer([text(400)])
  await answered(4)
  const refused = (id: string, code: string, message: unknown) => ({
    t: 'result',
    id,
    ok: false,
    error: { code, message },
  })
  expect(frames).toEqual([
    { t: 'result', id: '1', ok: true, content: [{ type: 'text', text: 'token [redacted github token]' }] },
    refused('2', 'not_found', expect.stringMatching(/^\[redacted github token\] x{475}…$/)),
    refused('3', 'internal_error', 'The tool failed on this computer.'),
    refused('4', 'too_large', expect.any(String)),
  ])
})

test('a tool that takes too long is no longer waited for', async () => {
  vi.useFakeTimers()
  try {
    const { call, answers } = desk({ limits: { callTimeoutMs: 1000 } })
    call('1')
    // The announced 1000 ms and 5000 ms of grace make 6000, so at 5999 nothing has been sent yet.
    vi.advanceTimersByTime(5999)
    expect(answers()).toEqual([])
    vi.advanceTimersByTime(1)
    expect(answers()).toEqual(['1 timeout: The tool took too long on this computer.'])
  } finally {
    vi.useRealTimers()
  }
})

test('the user sees the last hundred', () => {
  const { call } = desk()
  // Neither 'x' nor 0.5 is an integer, so all 101 calls are refused at once and noted down, of
  // which the list keeps 100.
  for (let id = 0; id < 101; id++) call(String(id), 'logs_tail', { limit: id ? 'x' : 0.5 })
  expect(listSupportActivity()).toHaveLength(100)
})

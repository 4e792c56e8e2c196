// Runs the tools that a support person's assistant calls over one connection. Each call only sees what the user allows at that moment,
// and its answer has no secrets.

import { formatCount } from '../../../common/amounts'
import { isObject } from '../../../common/texts'
import { shortened } from '../../core/process'
import type { SharedProject, SupportActivity, SupportGroup } from '../records'
import { logCall, logSupport, recordSupportActivity } from './activity'
import { type CallFrame, LIMITS, type ResultFrame, type SupportGroups } from './protocol'
import { scrub, scrubContent } from './scrub'
import { callAfter } from './timer'
import { type SupportArgs, type SupportBlock, type SupportTool, SupportToolError } from './tool'
import { TOOL_NAME } from './tools/arguments'
import { validateArgs } from './validate-args'

const MAX_CONCURRENT_CALLS = 4
const DEFAULT_CALL_TIMEOUT_MS = 30_000
/** So much longer than its own time limit a tool may take, so that it can say itself that the time is over. */
const CALL_GRACE_MS = 5000
const SUMMARY_MAX_CHARS = 200

/** A result with more characters can't be sent in any case, so it isn't even searched for secrets. */
const MAX_CHARS = 4 * LIMITS.MAX_FRAME_BYTES

/** What the dispatcher needs to know of its support session. */
interface Dependencies {
  catalog(): readonly SupportTool[]
  groups(): SupportGroups
  isProjectAllowed(projectId: string): boolean
  allowedProjects(): SharedProject[]
  send(frame: ResultFrame): void
  /** The limits that the server has announced. */
  limits(): { maxFrameBytes?: number; callTimeoutMs?: number }
  /** Is called when a new entry is in the list of what support has looked at. */
  onActivity(): void
}

export type Dispatcher = ReturnType<typeof createDispatcher>

interface Refusal {
  code: string
  message: string
}

/** A call that waits, runs or was answered. */
interface Job {
  id: string
  tool: SupportTool
  args: SupportArgs
  summary?: string
  controller: AbortController
  timer?: NodeJS.Timeout
  /** Whether the call was answered. */
  done: boolean
}

const UNKNOWN_TOOL: Refusal = {
  code: 'unknown_tool',
  message: 'This app has no such tool. Call support_list_tools for the ones it offers.',
}
const CANCELLED: Refusal = { code: 'cancelled', message: 'The call was cancelled.' }
const TIMEOUT: Refusal = { code: 'timeout', message: 'The tool took too long on this computer.' }
const INTERNAL_ERROR: Refusal = { code: 'internal_error', message: 'The tool failed on this computer.' }
const TOO_LARGE: Refusal = {
  code: 'too_large',
  message: `The result is larger than the tunnel allows (${formatCount(LIMITS.TEXT_BLOCK_CAP)} characters per text block, ${LIMITS.MAX_TEXT_BLOCKS} text blocks, 1 MiB per frame). Ask for less: a smaller limit, a narrower path or the next cursor.`,
}

const permissionOff = (message: string): Refusal => ({ code: 'permission_off', message })
const NOT_SHARED = permissionOff('This project’s files aren’t shared on this computer.')
const GROUP_OFF: Record<SupportGroup, Refusal> = {
  code: permissionOff('Reading project files is off on this computer.'),
  screenshot: permissionOff('Screenshots are off on this computer.'),
  diagnostics: permissionOff('The diagnostics tools are off on this computer.'),
  pipeline: permissionOff('The pipeline tools are off on this computer.'),
}

/** Each connection needs a dispatcher of its own. When it is lost, its open calls are never answered. */
export function createDispatcher(session: Dependencies) {
  let queue: Job[] = []
  const runningJobs = new Map<string, Job>()
  /** Set once the connection is lost or the session has ended: nothing more is started or sent then. */
  let closed = false

  function handle({ id, tool: name, args }: CallFrame): void {
    if (closed || runningJobs.has(id) || queue.some(job => job.id === id)) return
    const isName = TOOL_NAME.test(name)
    const tool = isName && session.catalog().find(each => each.name === name)
    if (!tool) {
      logCall({ tool: isName ? name : '(invalid tool name)', outcome: 'denied', error: UNKNOWN_TOOL.code })
      answer(refusalFrame(id, UNKNOWN_TOOL))
      return
    }
    const job: Job = { id, tool, args, controller: new AbortController(), done: false }
    const refusal = checkRequest(job)
    if (refusal) {
      refuse(job, refusal)
    } else {
      queue.push(job)
      startNext()
    }
  }

  /** Refuses a new call that isn't allowed or has wrong arguments. Null when it can run. */
  function checkRequest(job: Job): Refusal | null {
    const { tool, args } = job
    if (!session.groups()[tool.group]) return GROUP_OFF[tool.group]
    const problem = validateArgs(tool.inputSchema, args)
    if (problem) return { code: 'invalid_args', message: problem }
    job.summary = summaryOf(job)
    return refusalOf(job)
  }

  /** Refuses a call when the user doesn't allow it now. Null when they do. */
  function refusalOf({ tool, args }: Job): Refusal | null {
    if (!session.groups()[tool.group]) return GROUP_OFF[tool.group]
    const isHidden =
      tool.group === 'code' && typeof args.projectId === 'string' && !session.isProjectAllowed(args.projectId)
    return isHidden ? NOT_SHARED : null
  }

  /** Starts waiting calls, until as many run as may at the same time. */
  function startNext(): void {
    while (!closed && runningJobs.size < MAX_CONCURRENT_CALLS) {
      const job = queue.shift()
      if (!job) return
      const refusal = refusalOf(job)
      if (refusal) {
        refuse(job, refusal)
      } else {
        runningJobs.set(job.id, job)
        void run(job)
      }
    }
  }

  async function run(job: Job): Promise<void> {
    const limit = (session.limits().callTimeoutMs ?? DEFAULT_CALL_TIMEOUT_MS) + CALL_GRACE_MS
    job.timer = callAfter(limit, () => stop(job, TIMEOUT))
    const { isProjectAllowed, allowedProjects } = session
    const { signal } = job.controller
    try {
      const toolAnswer = await job.tool.run(job.args, { signal, isProjectAllowed, allowedProjects })
      if (job.done) return
      const result = resultOf(job, toolAnswer)
      // Only a frame has a `t`, which names its type.
      if ('t' in result) settle(job, result, 'ok')
      else refuse(job, result)
    } catch (error) {
      if (!job.done) refuse(job, error instanceof SupportToolError ? error : logUnexpected(error))
    }
  }

  /** Makes the answer to a call. The user may have switched the tool off while it was running: then its result isn't sent. */
  function resultOf(job: Job, toolContent: unknown): ResultFrame | Refusal {
    const refusal = refusalOf(job)
    if (refusal) return refusal

    const content = cleanContent(toolContent)
    if (!content) {
      logSupport(`malformed content of ${job.tool.name}`, 'warn')
      return INTERNAL_ERROR
    }
    if (isTooMuch(content)) return TOO_LARGE

    const frame: ResultFrame = { t: 'result', id: job.id, ok: true, content: scrubContent(content) }
    const ownLimit = LIMITS.MAX_FRAME_BYTES
    const frameLimit = Math.min(session.limits().maxFrameBytes ?? ownLimit, ownLimit)
    return Buffer.byteLength(JSON.stringify(frame)) > frameLimit ? TOO_LARGE : frame
  }

  /** Answers the call at once, even if its tool doesn't stop. What the tool says later is ignored. */
  function stop(job: Job, reason: Refusal): void {
    if (job.done) return
    job.controller.abort()
    refuse(job, reason)
  }

  const refuse = (job: Job, reason: Refusal) =>
    settle(
      job,
      refusalFrame(job.id, reason),
      reason.code === 'permission_off' ? 'denied' : 'error',
      reason.code,
    )

  /** Answers a call, once, and notes it down for the user. */
  function settle(job: Job, frame: ResultFrame, outcome: SupportActivity['outcome'], error?: string): void {
    if (job.done) return
    job.done = true
    clearTimeout(job.timer)
    runningJobs.delete(job.id)
    queue = queue.filter(other => other !== job)
    answer(frame)
    const { tool, summary } = job
    recordSupportActivity({
      tool: tool.name,
      group: tool.group,
      outcome,
      ...(summary && { summary }),
      ...(error && { error }),
    })
    session.onActivity()
    startNext()
  }

  function answer(frame: ResultFrame): void {
    if (!closed) session.send(frame)
  }

  function stopWhere(matches: (job: Job) => boolean, reason: Refusal): void {
    for (const job of [...queue, ...runningJobs.values()]) {
      if (matches(job)) stop(job, reason)
    }
  }

  return {
    handle,
    cancel: (id: string) => stopWhere(job => job.id === id, CANCELLED),
    groupOff: (group: SupportGroup) => stopWhere(job => job.tool.group === group, GROUP_OFF[group]),
    projectsChanged: () => stopWhere(job => refusalOf(job) === NOT_SHARED, NOT_SHARED),
    /** Stops all calls. From now on, nothing is answered. */
    abortAll() {
      closed = true
      stopWhere(() => true, CANCELLED)
    },
    get pending() {
      return { running: runningJobs.size, queued: queue.length }
    },
  }
}

const refusalFrame = (id: string, { code, message }: Refusal): ResultFrame => ({
  t: 'result',
  id,
  ok: false,
  error: { code, message: toSend(message) },
})

/** The message of an unexpected error could contain anything, so it is only written to this computer's log. */
function logUnexpected(error: unknown): Refusal {
  const { name, message } = error instanceof Error ? error : { name: 'Error', message: String(error) }
  logSupport(toSend(`internal_error: ${name}: ${message}`), 'warn')
  return INTERNAL_ERROR
}

const toSend = (message: string) => shortened(scrub(message), LIMITS.MESSAGE_MAX)

function summaryOf({ tool, args }: Job): string | undefined {
  if (tool.group !== 'code') return
  try {
    const summary = String(tool.summarize?.(args) ?? '')
    return shortened(scrub(summary.replace(/\s+/g, ' ').trim()), SUMMARY_MAX_CHARS) || undefined
  } catch {
    return
  }
}

/** Checks the form of a tool's answer, and leaves out other fields. Null when a block isn't valid. */
function cleanContent(toolAnswer: unknown): SupportBlock[] | null {
  if (!Array.isArray(toolAnswer)) return null
  const blocks = toolAnswer.map(cleanBlock)
  return blocks.includes(null) ? null : (blocks as SupportBlock[])
}

function cleanBlock(block: unknown): SupportBlock | null {
  if (!isObject(block)) return null
  const { type, text, mimeType, data } = block
  if (type === 'text' && typeof text === 'string') return { type, text }
  const isPicture =
    type === 'image' &&
    (mimeType === 'image/jpeg' || mimeType === 'image/png') &&
    typeof data === 'string' &&
    /^[A-Za-z0-9+/]*={0,2}$/.test(data)
  return isPicture ? { type, mimeType, data } : null
}

function isTooMuch(content: readonly SupportBlock[]): boolean {
  const texts = content.flatMap(block => (block.type === 'text' ? [block.text.length] : []))
  const chars = content.reduce(
    (sum, block) => sum + (block.type === 'text' ? block.text : block.data).length,
    0,
  )
  return (
    content.length > LIMITS.MAX_BLOCKS ||
    texts.length > LIMITS.MAX_TEXT_BLOCKS ||
    texts.some(length => length > LIMITS.TEXT_BLOCK_CAP) ||
    chars > MAX_CHARS
  )
}

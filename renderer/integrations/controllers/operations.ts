/** What the window knows of one tool on this machine, and what it has done there: one operation at a time. */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { Result } from '../../../main/core/result'
import type { ConnectionTestResult } from '../../../main/integrations/answers'
import { apiCacheKey, ask, NO_ANSWER, useApi, writeApiCache } from '../../ui/data'

interface ToolState<Operation extends string> {
  busy: Operation | null
  error: string | null
  /** Something else runs for the tool, which no panel shows any more. */
  blocked: boolean
  /** How the last test went. */
  notice: { ok: boolean; text: string } | null
}

interface ToolReader<Status, Operation> {
  toolId: string
  /** Without it, nothing is asked or told. */
  enabled: boolean
  read: () => Promise<Result<Status>>
  /** When there is no answer at all. */
  unread: string
  /** Only the user can finish it, and only here: it ends when its panel goes. */
  needsUser: (running: Operation, status: Status | null) => boolean
}

export function useToolOperations<Status, Operation extends string>({
  toolId,
  enabled,
  read,
  unread,
  needsUser,
}: ToolReader<Status, Operation>) {
  // A server may take long to answer, or never do: until then, the status is as it was last found.
  const found = useApi('integrations.status', enabled && read, [toolId], { failure: unread })
  const [state, setState] = useState<ToolState<Operation>>({
    busy: null,
    error: null,
    blocked: false,
    notice: null,
  })
  const change = (more: Partial<ToolState<Operation>>) => setState(last => ({ ...last, ...more }))
  const canceled = useRef(false)

  /** What an operation has found is newer than any answer that is still on its way. */
  const show = (status: Status) => {
    writeApiCache(apiCacheKey('integrations.status', [toolId]), status)
    found.set(status)
  }

  const stop = () => {
    window.plovin!.integrations.cancel(toolId).catch(() => {})
  }
  const leave = useEffectEvent(() => {
    if (state.busy && needsUser(state.busy, found.data)) stop()
  })
  useEffect(() => () => leave(), [])

  return {
    ...state,
    error: state.error ?? found.error,
    status: found.data,
    checking: found.loading || found.refreshing,
    change,
    show,
    detect: found.reload,
    /** After a disconnect, what happened before no longer holds. `left`: what the user still has to do. */
    forget(left: string | null = null) {
      change({ notice: left ? { ok: false, text: left } : null, error: null, blocked: false })
      found.reload()
    },
    /** Answers whether it worked. `done` belongs to the operation. */
    async run<T>(
      busy: Operation,
      request: () => Promise<Result<T>>,
      done: (data: T) => void | Promise<void>,
    ) {
      canceled.current = false
      found.clearError()
      change({ busy, error: null, blocked: false, notice: null })
      const result = await ask(request, NO_ANSWER)
      if (result.ok) {
        await done(result.data)
      } else if (!canceled.current) {
        change({ error: result.error.message, blocked: result.error.code === 'busy' })
      }
      change({ busy: null })
      return result.ok
    },
    /** The user knows why it ended: nothing is said of it. */
    cancel() {
      canceled.current = true
      stop()
    },
    /** Makes way for what the user wants now. */
    unblock() {
      stop()
      change({ error: null, blocked: false })
    },
  }
}

/** What is said of a test, and of the workspace when it couldn’t be told. */
export const testOutcome = ({ ok, message, mirrorError }: ConnectionTestResult) => ({
  notice: { ok, text: message },
  error: mirrorError && `Couldn’t update the Pipeline API: ${mirrorError}`,
})

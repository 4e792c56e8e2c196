/**
 * What setting up a program and connecting a service have in common: the tool's status on this computer, and the
 * operations on it, of which one runs at a time.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { Result } from '../../../main/core/result'
import type { ConnectionTestResult } from '../../../main/integrations/answers'
import { apiCacheKey, ask, NO_ANSWER, useApi, writeApiCache } from '../../ui/data'

interface ToolState<Operation extends string> {
  /** The operation that runs now. */
  busy: Operation | null
  error: string | null
  /** The last operation was refused, since an earlier one still runs for this tool. The user can end that one. */
  blocked: boolean
  /** How the last test went. */
  notice: { ok: boolean; text: string } | null
}

export interface ToolOptions {
  toolId: string
  /** False for a tool that is set up in the other way: its status isn't asked for. */
  enabled: boolean
  /** Called when the workspace may know something new of the tool. */
  onChanged: () => void
}

interface ToolReader<Status, Operation> extends Pick<ToolOptions, 'toolId' | 'enabled'> {
  read: () => Promise<Result<Status>>
  /** The error to show when the status can't be read at all. */
  noAnswerText: string
  /** Whether the running operation waits for the user. Such a one is cancelled when its panel closes. */
  needsUser: (running: Operation, status: Status | null) => boolean
}

/** Until the main process has looked, the status is what it was at the last visit. */
export function useToolOperations<Status, Operation extends string>({
  toolId,
  enabled,
  read,
  noAnswerText,
  needsUser,
}: ToolReader<Status, Operation>) {
  const statusQuery = useApi('integrations.status', enabled && read, [toolId], { failure: noAnswerText })
  const [state, setState] = useState<ToolState<Operation>>({
    busy: null,
    error: null,
    blocked: false,
    notice: null,
  })

  const changeState = (more: Partial<ToolState<Operation>>) => setState(last => ({ ...last, ...more }))

  /** Takes the status that an operation has answered with. It is newer than any answer still on its way. */
  const showStatus = (status: Status) => {
    writeApiCache(apiCacheKey('integrations.status', [toolId]), status)
    statusQuery.set(status)
  }

  /** Whether the user has cancelled the operation that runs. */
  const wasCanceled = useRef(false)
  const cancelOperation = () => {
    window.plovin!.integrations.cancel(toolId).catch(() => {})
  }
  const cancelWhatNeedsUser = useEffectEvent(() => {
    if (state.busy && needsUser(state.busy, statusQuery.data)) cancelOperation()
  })
  useEffect(() => () => cancelWhatNeedsUser(), [])

  return {
    ...state,
    error: state.error ?? statusQuery.error,
    status: statusQuery.data,
    checking: statusQuery.loading || statusQuery.refreshing,
    changeState,
    showStatus,
    detect: statusQuery.reload,
    /**
     * Clears what was said before the tool was disconnected. `remainingStep` is a sentence with what the user still has
     * to do, if there is anything.
     */
    forget(remainingStep: string | null = null) {
      changeState({
        notice: remainingStep ? { ok: false, text: remainingStep } : null,
        error: null,
        blocked: false,
      })
      statusQuery.reload()
    },
    /** Answers whether the request went well. The operation counts as running until `onSuccess` has ended, too. */
    async run<T>(
      busy: Operation,
      request: () => Promise<Result<T>>,
      onSuccess: (data: T) => void | Promise<void>,
    ) {
      wasCanceled.current = false
      statusQuery.clearError()
      changeState({ busy, error: null, blocked: false, notice: null })

      const result = await ask(request, NO_ANSWER)
      if (result.ok) {
        await onSuccess(result.data)
      } else if (!wasCanceled.current) {
        changeState({ error: result.error.message, blocked: result.error.code === 'busy' })
      }
      changeState({ busy: null })
      return result.ok
    },
    /** Shows no error: the user knows why the operation ended. */
    cancel() {
      wasCanceled.current = true
      cancelOperation()
    },
    /** Ends the earlier operation that stood in the way of the last one. */
    unblock() {
      cancelOperation()
      changeState({ error: null, blocked: false })
    },
  }
}

/** The state after a test: how it went, and an error if the workspace couldn't be told so. */
export const testOutcome = ({ ok, message, mirrorError }: ConnectionTestResult) => ({
  notice: { ok, text: message },
  error: mirrorError && `Couldn’t update the Pipeline API: ${mirrorError}`,
})

/**
 * What this window has asked for and not been answered yet, and why it was refused. Both outlive the screen that asked:
 * whoever comes back to it sees that it is still under way, doesn't ask again, and is told how it went.
 */
import { useCallback, useEffect, useRef } from 'react'
import type { Failure } from '../../../../main/core/result'
import { sharedValue, useShared } from '../../../ui/data/shared-value'

/**
 * After this time the user may ask again, though there is no answer yet. Work that takes longer shows in the stage itself, and
 * refuses a second one.
 */
const LONGEST_MS = 60_000

/** The names of all requests without an answer. A name is there once for each request. */
const requestsUnderWay = sharedValue<readonly string[]>([])

/** Whether a request of this name, such as "testing:prj_1", waits for its answer, and what lets another one count as such. */
export function useUnderWay(requestName: string) {
  const isUnderWay = useShared(requestsUnderWay).includes(requestName)
  async function track<T>(request: Promise<T>): Promise<T> {
    requestsUnderWay.set([...requestsUnderWay.get(), requestName])
    let isWaiting = true
    const stopWaiting = () => {
      const all = requestsUnderWay.get()
      if (isWaiting) requestsUnderWay.set(all.toSpliced(all.indexOf(requestName), 1))
      isWaiting = false
    }
    const timer = setTimeout(stopWaiting, LONGEST_MS)
    try {
      return await request
    } finally {
      clearTimeout(timer)
      stopWaiting()
    }
  }
  return [isUnderWay, track] as const
}

/** The last refusal of each stage, by "testing:prj_1". */
const refusals = sharedValue<ReadonlyMap<string, Failure>>(new Map())

function keepRefusal(stageKey: string, refusal: Failure | null) {
  const all = new Map(refusals.get())
  if (refusal) all.set(stageKey, refusal)
  else if (!all.delete(stageKey)) return
  refusals.set(all)
}

/**
 * The last refusal of a stage. Once the user has seen it and leaves the screen, it is forgotten. `hasLeft` tells whether they have
 * left it already, and with it the form that waited for the answer.
 */
export function useRefusal(stageKey: string) {
  const refusal = useShared(refusals).get(stageKey) ?? null
  const openScreen = useRef<string | null>(null)
  useEffect(() => {
    openScreen.current = stageKey
    return () => {
      openScreen.current = null
      // In development React takes every screen away once, and puts it back.
      queueMicrotask(() => {
        if (openScreen.current !== stageKey) keepRefusal(stageKey, null)
      })
    }
  }, [stageKey])
  const showRefusal = useCallback((next: Failure | null) => keepRefusal(stageKey, next), [stageKey])
  return { refusal, showRefusal, hasLeft: () => openScreen.current !== stageKey }
}

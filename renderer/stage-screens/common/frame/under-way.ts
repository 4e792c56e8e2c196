/**
 * What this window has asked for and not been answered yet, and why it was refused. Both outlive the screen that asked:
 * whoever comes back to it sees that it is still under way, doesn't ask again, and is told how it went.
 */
import { useCallback, useEffect, useRef } from 'react'
import type { Failure } from '../../../../main/core/result'
import { sharedValue, useShared } from '../../../ui/data/shared-value'

/** Nobody is kept from asking again for longer. Work that takes its time shows in the stage itself, and refuses a second one. */
const LONGEST_MS = 60_000

const asked = sharedValue<readonly string[]>([])

export function useUnderWay(what: string) {
  const isUnderWay = useShared(asked).includes(what)
  async function during<T>(request: Promise<T>): Promise<T> {
    asked.set([...asked.get(), what])
    let isWaiting = true
    const stopWaiting = () => {
      const all = asked.get()
      if (isWaiting) asked.set(all.toSpliced(all.indexOf(what), 1))
      isWaiting = false
    }
    const end = setTimeout(stopWaiting, LONGEST_MS)
    try {
      return await request
    } finally {
      clearTimeout(end)
      stopWaiting()
    }
  }
  return [isUnderWay, during] as const
}

const refusals = sharedValue<ReadonlyMap<string, Failure>>(new Map())

function keep(of: string, refusal: Failure | null) {
  const all = new Map(refusals.get())
  if (refusal) all.set(of, refusal)
  else if (!all.delete(of)) return
  refusals.set(all)
}

/** What a screen shows of it is forgotten when it is left. `hasLeft`: a form that waited for an answer is gone, too. */
export function useRefusal(of: string) {
  const refusal = useShared(refusals).get(of) ?? null
  const open = useRef<string | null>(null)
  useEffect(() => {
    open.current = of
    return () => {
      open.current = null
      // In development React takes every screen away once, and puts it back.
      queueMicrotask(() => {
        if (open.current !== of) keep(of, null)
      })
    }
  }, [of])
  const tell = useCallback((next: Failure | null) => keep(of, next), [of])
  return { refusal, tell, hasLeft: () => open.current !== of }
}

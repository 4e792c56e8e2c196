/** Keeps a growing log at its end, until the reader scrolls up, and again once they are back at the end. */
import { useLayoutEffect, useRef } from 'react'

const NEAR_END = 24

/** Give what it returns to a `Terminal`; `length` is whatever grows with the log. */
export function useStickToEnd(length: number) {
  const bodyRef = useRef<HTMLDivElement>(null)
  const following = useRef(true)
  const lastTop = useRef(0)
  // biome-ignore lint/correctness/useExhaustiveDependencies: every growth moves the end
  useLayoutEffect(() => {
    const body = bodyRef.current
    if (!body || !following.current) return
    body.scrollTop = body.scrollHeight
    // The reader may scroll up before word of this one comes.
    lastTop.current = body.scrollTop
  }, [length])
  const onBodyScroll = () => {
    const { scrollHeight, scrollTop, clientHeight } = bodyRef.current!
    const nearEnd = scrollHeight - scrollTop - clientHeight <= NEAR_END
    // Word of a scroll comes late, when there may be more lines already: only the way up leaves the end.
    following.current = nearEnd || (following.current && scrollTop >= lastTop.current)
    lastTop.current = scrollTop
  }
  return { bodyRef, onBodyScroll }
}

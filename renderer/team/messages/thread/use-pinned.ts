/**
 * Keeps a conversation at its newest message while the reader is near it, and the words under their eyes in place when
 * something is added above.
 */
import { useLayoutEffect, useRef } from 'react'

/** So near the end, the reader counts as being there. */
const STICK_PX = 120

/** `first` and `last` name the messages at the ends; `toEnd`: the last one is the reader's own. */
export function usePinned(first: string | undefined, last: string | undefined, toEnd: boolean) {
  const scroller = useRef<HTMLDivElement>(null)
  const content = useRef<HTMLDivElement>(null)
  const stick = useRef(true)
  const fromEnd = useRef(0)

  function remember() {
    const { scrollHeight, scrollTop, clientHeight } = scroller.current!
    fromEnd.current = scrollHeight - scrollTop
    return fromEnd.current - clientHeight
  }
  const follow = () => {
    if (stick.current) scroller.current!.scrollTop = scroller.current!.scrollHeight
    remember()
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: it changes when an earlier page has come in
  useLayoutEffect(() => {
    const list = scroller.current!
    if (!stick.current) list.scrollTop = list.scrollHeight - fromEnd.current
  }, [first])
  // biome-ignore lint/correctness/useExhaustiveDependencies: each message asks anew
  useLayoutEffect(() => {
    if (toEnd) stick.current = true
    follow()
  }, [last])
  // Pictures, the typing row and the composer change the heights, too.
  // biome-ignore lint/correctness/useExhaustiveDependencies: it watches for as long as the list is there
  useLayoutEffect(() => {
    const observer = new ResizeObserver(follow)
    observer.observe(scroller.current!)
    observer.observe(content.current!)
    return () => observer.disconnect()
  }, [])

  return {
    scroller,
    content,
    onScroll: () => {
      stick.current = remember() < STICK_PX
    },
  }
}

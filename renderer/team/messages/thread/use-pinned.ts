/**
 * Keeps a conversation scrolled to its newest message while the user reads there. If they read further up, the text stays
 * where it is, also when older messages are added above it.
 */
import { useLayoutEffect, useRef } from 'react'

/** With less than this below the visible part, the user counts as being at the end. */
const STICK_PX = 120

interface PinnedOptions {
  /** These ids change when messages are added at one end or the other. */
  firstId: string | undefined
  lastId: string | undefined
  /** Whether the user has written the last message. Then the list scrolls to it from anywhere. */
  isLastOwn: boolean
}

export function usePinned({ firstId, lastId, isLastOwn }: PinnedOptions) {
  const scroller = useRef<HTMLDivElement>(null)
  const content = useRef<HTMLDivElement>(null)
  /** Whether the user is at the end, so that the list follows new messages. */
  const stick = useRef(true)
  /** From the top of the visible part to the end of the list, in pixels. */
  const distanceToEnd = useRef(0)

  /** Notes the place in the list. Answers how many pixels are below the visible part. */
  function rememberPlace() {
    const { scrollHeight, scrollTop, clientHeight } = scroller.current!
    distanceToEnd.current = scrollHeight - scrollTop
    return distanceToEnd.current - clientHeight
  }
  const stayAtEnd = () => {
    if (stick.current) scroller.current!.scrollTop = scroller.current!.scrollHeight
    rememberPlace()
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: it changes when an earlier page has come in
  useLayoutEffect(() => {
    const list = scroller.current!
    if (!stick.current) list.scrollTop = list.scrollHeight - distanceToEnd.current
  }, [firstId])
  // biome-ignore lint/correctness/useExhaustiveDependencies: each new message scrolls again
  useLayoutEffect(() => {
    if (isLastOwn) stick.current = true
    stayAtEnd()
  }, [lastId])
  // Pictures, the typing row and the composer change the heights, too.
  // biome-ignore lint/correctness/useExhaustiveDependencies: it watches for as long as the list is there
  useLayoutEffect(() => {
    const observer = new ResizeObserver(stayAtEnd)
    observer.observe(scroller.current!)
    observer.observe(content.current!)
    return () => observer.disconnect()
  }, [])

  return {
    scroller,
    content,
    onScroll: () => {
      stick.current = rememberPlace() < STICK_PX
    },
  }
}

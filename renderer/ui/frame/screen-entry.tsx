/** How a screen comes in: its parts rise into place one after the other. */
import { type ReactNode, useLayoutEffect, useRef } from 'react'
import styles from './app-shell.module.css'

/** The parts of one screen share a key, so that moving between them doesn't bring the screen in anew. */
export function screenKey(path: string): string {
  const [first = 'home', second, third = ''] = path.split('/').filter(Boolean)
  if (first === 'pipeline' && second === 'stage') return `stage:${third}`
  return first === 'team' && second === 'messages' ? 'team-messages' : first
}

const RISE: Keyframe[] = [
  { opacity: 0, transform: 'translateY(20px)', filter: 'blur(6px)' },
  { opacity: 1, transform: 'none', filter: 'none' },
]
const CUBIC_OUT = 'cubic-bezier(0.215, 0.61, 0.355, 1)'
const STAGGER_MS = 60

/** Heads stand still, and what floats over the screen must not move with it. */
const movable = (root: Element) =>
  [...root.children].filter(child => !child.matches('header, footer, .fixed, [aria-modal="true"]'))

function partsOf(screen: Element) {
  const parts = movable(screen)
  const inner = parts.length === 1 ? movable(parts[0]!) : []
  return inner.length > 1 ? inner : parts
}

export function AnimatedContent({ children }: { children: ReactNode }) {
  const content = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    if (matchMedia('(prefers-reduced-motion: reduce)').matches) return
    // Nothing of it stays on the parts: a lasting transform would displace what floats in them.
    const running = partsOf(content.current!).map((part, index) =>
      part.animate(RISE, {
        duration: 450,
        easing: CUBIC_OUT,
        delay: index * STAGGER_MS,
        fill: 'backwards',
      }),
    )
    return () => {
      for (const animation of running) animation.cancel()
    }
  }, [])
  return (
    <div ref={content} className={styles.screen}>
      {children}
    </div>
  )
}

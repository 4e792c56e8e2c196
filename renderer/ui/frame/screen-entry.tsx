/** How a screen comes in: its parts rise into place one after the other. */
import { type ReactNode, useLayoutEffect, useRef } from 'react'
import styles from './app-shell.module.css'

/** Addresses of the same screen, as "/settings/models" and "/settings/support", share a key: the screen comes in only once. */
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

/** What rises into place. Heads stand still, and what floats over the screen must not move with it. */
const movableChildren = (root: Element) =>
  [...root.children].filter(child => !child.matches('header, footer, .fixed, [aria-modal="true"]'))

/** What comes in one after the other. Where everything stands in one element, these are the parts of that. */
function partsOf(screen: Element) {
  const parts = movableChildren(screen)
  const innerParts = parts.length === 1 ? movableChildren(parts[0]!) : []
  return innerParts.length > 1 ? innerParts : parts
}

export function AnimatedContent({ children }: { children: ReactNode }) {
  const content = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    if (matchMedia('(prefers-reduced-motion: reduce)').matches) return
    // The last keyframe doesn't stay on the parts: a lasting transform would displace what floats in them.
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

/** Tells whoever listens that a project has just been created or imported. The screens that do so know no listener. */
type Listener = (project: { name: string }) => void

const listeners = new Set<Listener>()

/** Answers a function that takes the listener away again. */
export function onProjectCreated(listener: Listener) {
  listeners.add(listener)
  return () => {
    listeners.delete(listener)
  }
}

export function announceProjectCreated({ name }: { name: string }) {
  for (const listener of [...listeners]) {
    try {
      listener({ name })
    } catch (error) {
      console.error('[eggs] a project-created listener failed', error)
    }
  }
}

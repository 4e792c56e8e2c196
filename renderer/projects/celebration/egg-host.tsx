/** Shows the celebration when a project with one of the special names was created. Only one runs at a time. */
import { Component, type ComponentType, type ReactNode, Suspense, useEffect, useState } from 'react'
import { onProjectCreated } from './announcements'
import { findEgg } from './names'

export interface CelebrationProps {
  projectName: string
  /** The celebration has ended, or was skipped. */
  onDone: () => void
}

/** Numbers the celebrations, so that one that has failed doesn't keep the next from being drawn. */
let celebrationCount = 0

/** `overlay` is loaded when it is first shown: nobody else has to wait for it. */
export function EggHost({ overlay: Overlay }: { overlay: ComponentType<CelebrationProps> }) {
  const [active, setActive] = useState<{ projectName: string; sequence: number } | null>(null)
  useEffect(() => {
    return onProjectCreated(({ name }) => {
      if (!findEgg(name)) return
      celebrationCount += 1
      const sequence = celebrationCount
      setActive(playing => playing ?? { projectName: name, sequence })
    })
  }, [])

  if (!active) return null
  const close = () => setActive(null)
  return (
    <EggErrorBoundary
      key={active.sequence}
      onError={error => {
        console.error('[eggs] failed to load the egg; the app keeps running', error)
        close()
      }}
    >
      <Suspense>
        <Overlay projectName={active.projectName} onDone={close} />
      </Suspense>
    </EggErrorBoundary>
  )
}

interface BoundaryProps {
  onError: (error: unknown) => void
  children: ReactNode
}

/** Draws nothing once its content has failed. */
export class EggErrorBoundary extends Component<BoundaryProps, { failed: boolean }> {
  override state = { failed: false }
  static getDerivedStateFromError = () => ({ failed: true })
  override componentDidCatch(error: unknown) {
    this.props.onError(error)
  }
  override render() {
    return this.state.failed ? null : this.props.children
  }
}

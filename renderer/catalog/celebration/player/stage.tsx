/** What is being drawn: which frame, how large, and as part of what. */
import { createContext, type ReactNode, useContext, useMemo } from 'react'

interface Stage {
  /** Counts from 0 at the beginning of the section. */
  frame: number
  fps: number
  width: number
  height: number
  /** The smaller of both: nearly every measure is a part of it. */
  vmin: number
  /** The section's length in frames. */
  duration: number
}

const StageContext = createContext<Stage | null>(null)

export function useStage(): Stage {
  const stage = useContext(StageContext)
  if (!stage) throw new Error('Nothing is played here')
  return stage
}

export function StageProvider({ children, ...given }: Omit<Stage, 'vmin'> & { children: ReactNode }) {
  const { frame, fps, width, height, duration } = given
  const stage = useMemo(
    () => ({ frame, fps, width, height, duration, vmin: Math.min(width, height) }),
    [frame, fps, width, height, duration],
  )
  return <StageContext value={stage}>{children}</StageContext>
}

interface SectionProps {
  name: string
  from: number
  duration: number
  /** So many frames before its time it is there already, unseen, to load its pictures. */
  early?: number
  children: ReactNode
}

export function Section({ name, from, duration, early = 0, children }: SectionProps) {
  const stage = useStage()
  const frame = stage.frame - from
  if (frame < -early || frame >= duration) return null
  return (
    <div
      data-section={name}
      style={{ position: 'absolute', inset: 0, visibility: frame < 0 ? 'hidden' : undefined }}
    >
      <StageProvider {...stage} frame={Math.max(0, frame)} duration={duration}>
        {children}
      </StageProvider>
    </div>
  )
}

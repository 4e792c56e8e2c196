/** The button that leads to another stage, and what stands in the place of a stage that waits for one. */
import { Lock } from 'lucide-react'
import type { ReactNode } from 'react'
import { useNavigate } from 'react-router'
import { pad2 } from '../../../ui/format'
import { Button, type ButtonProps, EmptyState } from '../../../ui/kit'

interface OpenStageProps extends Pick<ButtonProps, 'size' | 'variant'> {
  number: number
}

export function OpenStage({ number, size, variant = 'primary' }: OpenStageProps) {
  const navigate = useNavigate()
  return (
    <Button size={size} variant={variant} onClick={() => navigate(`/pipeline/stage/${number}`)}>
      Open stage {pad2(number)}
    </Button>
  )
}

export const notApproved = (number: number) => `Stage ${pad2(number)} isn’t approved yet`

interface LockedStageProps {
  /** The stage that has to be approved first. */
  number: number
  /** Says what the locked stage needs of the other one. */
  children: ReactNode
}

/** Stands in the place of a stage’s work until an earlier stage is approved. */
export const LockedStage = ({ number, children }: LockedStageProps) => (
  <EmptyState
    icon={Lock}
    title={notApproved(number)}
    description={children}
    actions={<OpenStage number={number} />}
  />
)

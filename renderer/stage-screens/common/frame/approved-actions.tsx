/** What the top bar offers of an approval: the way on after it, and why it can’t be given yet. */
import { ArrowLeft, ArrowRight, Check } from 'lucide-react'
import { useNavigate } from 'react-router'
import type { Stage } from '../../../../main/session/records'
import { hasStageScreen, pad2, stagePath } from '../../../ui/format'
import { Button } from '../../../ui/kit'
import styles from './frame.module.css'

export function ApprovedActions({ next }: { next: Stage | null }) {
  const navigate = useNavigate()
  const onward = next && hasStageScreen(next) ? next : null
  return (
    <>
      <Button variant={onward ? 'ghost' : 'primary'} icon={ArrowLeft} onClick={() => navigate('/pipeline')}>
        Back to the pipeline
      </Button>
      {onward && (
        <Button
          variant="primary"
          iconRight={ArrowRight}
          title={`${pad2(onward.number)} · ${onward.name}`}
          className={styles.onward}
          onClick={() => navigate(stagePath(onward))}
        >
          Continue to stage {pad2(onward.number)}
        </Button>
      )}
    </>
  )
}

export const ApproveUnavailable = ({ label, reason }: { label: string; reason: string }) => (
  <Button variant="primary" icon={Check} disabled title={reason}>
    {label}
  </Button>
)

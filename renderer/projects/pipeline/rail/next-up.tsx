/** The stage that comes next, and what it waits for. */
import { useNavigate } from 'react-router'
import type { Project } from '../../../../main/session/records'
import { pad2 } from '../../../ui/format'
import { Button, Card, CardTitle } from '../../../ui/kit'
import { openTemplate } from '../../navigation'
import { missingFor, type ToolStatuses } from '../stages/rules'
import styles from './rail.module.css'

type NextUp = NonNullable<Project['nextUp']>

/** The stage that comes next. When nothing but a missing tool holds it up, its description says which. */
export function nextUpOf(
  { nextUp, stages }: Pick<Project, 'nextUp' | 'stages'>,
  statuses: ToolStatuses,
): NextUp | null {
  const nextStage = stages.find(({ number }) => number === nextUp?.stageNumber)
  const isItsTurn =
    nextStage?.status === 'not_started' &&
    stages.every(({ number, status }) => number >= nextStage.number || status === 'done')
  const missing = isItsTurn && missingFor(nextStage, statuses)
  return nextUp && missing ? { ...nextUp, description: missing.reason } : nextUp
}

export function NextUpCard({ stageNumber, title, description, blockedBy }: NextUp) {
  const reasons = blockedBy.filter(Boolean)
  return (
    <Card role="group" aria-label="Next up" className={styles.nextUp}>
      <CardTitle>Next up</CardTitle>
      <p className={styles.nextTitle}>
        {pad2(stageNumber)} · {title}
      </p>
      {description && <p className={styles.text}>{description}</p>}
      {reasons.length > 0 && (
        <ul className={styles.reasons}>
          {reasons.map(reason => (
            <li key={reason}>{reason}</li>
          ))}
        </ul>
      )}
    </Card>
  )
}

/** After the release of a pipeline that runs once, nothing else would say how the product goes on. */
export function AnotherIterationCard({ templateId }: { templateId: string }) {
  const navigate = useNavigate()
  return (
    <Card role="group" aria-label="Next up" className={styles.nextUp}>
      <CardTitle
        aside={
          <Button
            variant="link"
            size="sm"
            onClick={() => navigate('/templates', { state: openTemplate(templateId) })}
          >
            Open Templates
          </Button>
        }
      >
        Next up
      </CardTitle>
      <p className={styles.text}>
        This pipeline runs once. For another iteration, let its template run in a loop, then resync it here.
      </p>
    </Card>
  )
}

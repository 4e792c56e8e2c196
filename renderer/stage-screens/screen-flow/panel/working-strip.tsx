/** What the agent does to the screens that are on show, the way to stop it, and its log. */
import { LoaderCircle } from 'lucide-react'
import { useState } from 'react'
import type { Stage04View } from '../../../../main/stages/design/screen-flow/records'
import { counted } from '../../../ui/format'
import { Button, Icon } from '../../../ui/kit'
import { StageActionsGuard } from '../../../ui/session'
import { RunLog, useStageAgent } from '../../common'
import type { LoadedStage04 } from '../use-stage04'
import { designToolOf, unitOf } from '../words'
import styles from './panel.module.css'

export function WorkingStrip({ handle }: { handle: LoadedStage04 }) {
  const { name } = useStageAgent()
  const [open, setOpen] = useState(false)
  const { working, log } = handle.state
  if (!working) return null
  const { activity } = working
  return (
    <div className={styles.working}>
      <div className={styles.doing}>
        <Icon icon={LoaderCircle} className={styles.spin} />
        <span role="status" className={styles.task}>
          {name} is {taskOf(handle.state, working)}
        </span>
        <code title={activity} className={styles.activity}>
          {activity || 'Working…'}
        </code>
        <Button size="sm" variant="ghost" aria-expanded={open} onClick={() => setOpen(!open)}>
          {open ? 'Hide log' : 'Log'}
        </Button>
        {!handle.remembered && (
          <StageActionsGuard>
            <Button size="sm" variant="ghost" title="Stop the run" onClick={handle.cancel}>
              Stop
            </Button>
          </StageActionsGuard>
        )}
      </div>
      {open && log.length > 0 && <RunLog live lines={log} className={styles.log} />}
    </div>
  )
}

function taskOf(view: Stage04View, { scope, screenIds }: NonNullable<Stage04View['working']>): string {
  const { unit, units } = unitOf(view)
  switch (scope) {
    case 'import':
      return `importing the design from ${designToolOf(view)}`
    case 'screens':
      return `redesigning ${counted(screenIds.length, unit, units)} in Pen.dev`
    case 'add':
      return `adding a ${unit} in Pen.dev`
    case 'gaps':
      return 'designing the missing flows in Pen.dev'
    case 'all':
      return `reworking the ${view.mode === 'single_page' ? 'page' : 'screens'} in Pen.dev`
  }
}

/** Shows what the agent has done and is doing, in the place of the result that it works on, or over an earlier one. */
import { LoaderCircle } from 'lucide-react'
import type { ReactNode } from 'react'
import type { StageView, Work } from '../../../../main/core/bridge/stage-view'
import { Icon } from '../../../ui/kit'
import type { Shown, StageHandle } from '../frame/stage-view'
import { WorkingLine } from '../notices/working-line'
import styles from './agent-progress.module.css'

const SHOWN_LINES = 3

type WorkingView = StageView & {
  working: (Work & { feedback: string | null }) | null
  /** Oldest first. */
  activity: readonly string[]
}

interface AgentProgressProps {
  handle: Shown<Pick<StageHandle<WorkingView>, 'state' | 'remembered'>> & { cancel: () => void }
  title: ReactNode
  /** Who works, where it isn’t the stage’s coding agent. */
  who?: string
  /** Says what the agent reads and writes. */
  children: ReactNode
}

export function AgentProgress({ handle, title, who, children }: AgentProgressProps) {
  const { working, activity } = handle.state
  // What the agent does right now stands in a line of its own.
  const earlierLines = activity.at(-1) === working?.activity ? activity.slice(0, -1) : activity
  return (
    <div className={styles.progress}>
      <Icon icon={LoaderCircle} size={20} className={styles.spin} />
      <h3 className={styles.title}>{title}</h3>
      <p className={styles.text}>{children}</p>
      {working?.feedback && <p className={styles.feedback}>“{working.feedback}”</p>}
      <ul className={styles.recent}>
        {earlierLines.slice(-SHOWN_LINES).map((line, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: lines may be alike
          <li key={index} title={line}>
            {line.split('\n')[0]}
          </li>
        ))}
      </ul>
      <WorkingLine handle={handle} who={who} className={styles.working} />
    </div>
  )
}

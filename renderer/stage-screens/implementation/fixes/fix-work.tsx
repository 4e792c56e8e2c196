/** The fixes of what a later stage has found: the round at work, and each one’s output afterwards. */
import type { ReturnFixRound, ReturnFixTask } from '../../../../main/stages/build/phases/records'
import { pad2 } from '../../../ui/format'
import { Pane, Panes } from '../../common'
import { useCli, useOutput } from '../output'
import { BuildError, type BuildErrorProps } from '../start/build-error'
import { CurrentFixTask } from '../tasks/current-fix'
import { Terminal } from '../terminal/terminal'
import type { LoadedStage06 } from '../use-stage06'
import styles from './fixes.module.css'

export function FixRound({ s, onSkip }: Pick<BuildErrorProps, 's' | 'onSkip'>) {
  const { terminal, working, loopReturn } = s.state
  const from = loopReturn ? ` · returned from ${pad2(loopReturn.from)}` : ''
  return (
    <Panes>
      <Pane aria-label="Fix round">
        <BuildError s={s} onSkip={onSkip} className={styles.error} />
        <Terminal
          lines={terminal}
          title={`${useCli()} · fix round${from}`}
          meta={null}
          live={working?.fixing ?? false}
        />
      </Pane>
    </Panes>
  )
}

export interface FixWorkProps {
  s: LoadedStage06
  fixes: ReturnFixRound
  task: ReturnFixTask
}

export function FixWork({ s, fixes, task }: FixWorkProps) {
  const { number, tasks, testingStage } = fixes
  const n = tasks.indexOf(task) + 1
  const { lines, loading } = useOutput(s, { phase: number, task: task.id, status: task.status })
  return (
    <Panes>
      <Pane aria-label="Fix">
        <CurrentFixTask task={task} n={n} live={false} testingStage={testingStage} />
        <Terminal
          key={task.id}
          lines={lines}
          loading={loading}
          title={`${useCli()} · fix ${n} · ${testingStage === null ? 'Testing' : `stage ${pad2(testingStage)}`}`}
          meta={null}
          live={task.status === 'in_progress'}
        />
      </Pane>
    </Panes>
  )
}

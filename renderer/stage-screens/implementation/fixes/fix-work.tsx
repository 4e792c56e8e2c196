/** The fixes of what a later stage has found: the round at work, and each one’s output afterwards. */
import type { ReturnFixRound, ReturnFixTask, TrackerLine } from '../../../../main/stages/build/phases/records'
import { pad2 } from '../../../ui/format'
import { Pane, Panes, useStoredLines } from '../../common'
import { useCli } from '../output'
import { BuildError, type BuildErrorProps } from '../start/build-error'
import { CurrentFixTask } from '../tasks/current-fix'
import { Terminal } from '../terminal/terminal'
import type { LoadedStage06 } from '../use-stage06'
import styles from './fixes.module.css'
import { type FollowedFixes, fixKey, testingLog } from './testing-fixes'

export function FixRound({ handle, onSkip }: Pick<BuildErrorProps, 'handle' | 'onSkip'>) {
  const { terminal, working, loopReturn } = handle.state
  const from = loopReturn ? ` · returned from ${pad2(loopReturn.from)}` : ''
  return (
    <Panes>
      <Pane aria-label="Fix round">
        <BuildError handle={handle} onSkip={onSkip} className={styles.error} />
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

interface FixWorkProps {
  handle: LoadedStage06
  fixes: ReturnFixRound
  task: ReturnFixTask
  /** What the testing stage’s agent writes now. */
  live: FollowedFixes['live']
}

export function FixWork({ handle, fixes, task, live }: FixWorkProps) {
  const { number, tasks, testingStage } = fixes
  const n = tasks.indexOf(task) + 1
  const key = fixKey(task)
  const here = live && live.key === key ? live : null
  const stored = useStoredLines<TrackerLine>(here ? null : `${task.id}:${task.status}`, async () => {
    // What the build itself has mended was mended last.
    const own = await handle.taskLog(number, task.id)
    return !own.ok || own.data.length || !key ? own : testingLog(handle.state.projectId, key)
  })
  const isLive = here !== null || task.status === 'in_progress'
  return (
    <Panes>
      <Pane aria-label="Fix">
        <CurrentFixTask task={task} n={n} live={isLive} testingStage={testingStage} />
        <Terminal
          key={task.id}
          lines={here?.lines ?? stored.lines}
          loading={stored.loading}
          error={stored.error}
          title={`${useCli()} · fix ${n} · ${testingStage === null ? 'Testing' : `stage ${pad2(testingStage)}`}`}
          meta={null}
          live={isLive}
        />
      </Pane>
    </Panes>
  )
}

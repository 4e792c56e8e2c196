import { type CheckoutHandle, git, must } from '../commands/git'
import { stageMarks } from './names'
import type { StageTarget } from './records'

/**
 * What others have committed to the product that `commit` has and the stage's branch lacked when it was merged, as
 * "Ana: Fix the price". The newest first. Null: the stage's merge can't be found.
 */
export async function othersSince(
  handle: CheckoutHandle,
  { project, stage }: Pick<StageTarget, 'project' | 'stage'>,
  commit: string,
): Promise<string[] | null> {
  const marks = stageMarks(project, stage).map(mark => `--grep=${mark}`)
  const search = [
    'log',
    '--merges',
    '--max-count=1',
    '--format=%P',
    '--fixed-strings',
    '--all-match',
    ...marks,
  ]
  // All branches are searched, since the stage may have been merged again after `commit`.
  const { code, stdout } = await git(handle, [...search, '--branches', '--remotes', commit, '--'])
  // The second parent is the stage's branch.
  const [, stageTip] = stdout.trim().split(' ')
  if (code !== 0 || !stageTip) return null

  // Without the application's own commits: people see those in the stages that have made them.
  const others = ['--no-merges', '--fixed-strings', '--invert-grep', `--grep=Plovin-Project: ${project.id}`]
  const range = `${stageTip}..${commit}`
  const log = await must(handle, ['log', ...others, '--format=%an: %s', range, '--', ':(top,exclude).vask'])
  return log.split('\n').filter(Boolean)
}

import { type CheckoutHandle, git, gitOrThrow } from '../commands/git'
import { stageMarks } from './names'
import type { StageTarget } from './records'

/**
 * "Ana: Fix the price", the newest first: what others have committed to the product that the stage's branch didn't have when it was
 * merged, as far as `commit` has it. Null: nobody can tell.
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
  // The stage may have looked again since: at that very commit, too.
  const { code, stdout } = await git(handle, [...search, '--branches', '--remotes', commit, '--'])
  // Some of it may have reached the base branch while the stage was still at work.
  const [, own] = stdout.trim().split(' ')
  if (code !== 0 || !own) return null
  // What later stages have committed themselves was looked at there.
  const others = ['--no-merges', '--fixed-strings', '--invert-grep', `--grep=Plovin-Project: ${project.id}`]
  const range = `${own}..${commit}`
  const log = await gitOrThrow(handle, [
    'log',
    ...others,
    '--format=%an: %s',
    range,
    '--',
    ':(top,exclude).vask',
  ])
  return log.split('\n').filter(Boolean)
}

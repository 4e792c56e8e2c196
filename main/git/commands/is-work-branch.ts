import { literally } from '../../../common/texts'
import { repositories } from '../checkout-types'
import { PROPOSALS } from './refs'

/** Whether a branch is named like those that the application makes for stages, phases and pull requests. */
export async function isWorkBranch(branch: string): Promise<boolean> {
  const { branchPattern } = await repositories().getDefaults()
  const starts = [branchPattern.split('{slug}', 1)[0], 'plovin/stage-{stage}', PROPOSALS]
  // "{stage}" stands for the stage's number, as "07".
  const isLike = (start: string) =>
    new RegExp(`^${literally(start).replaceAll('\\{stage\\}', '\\d\\d')}`).test(branch)
  return starts.some(start => start && isLike(start))
}

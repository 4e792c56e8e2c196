import { literally } from '../../../common/texts'
import { repositories } from '../checkout-types'
import { localRef, PROPOSALS, remoteRef } from './refs'

/**
 * How the names begin that the application gives to branches of stages, phases and pull requests. "{stage}" stands for the
 * stage's number, as "07".
 */
async function beginnings(): Promise<string[]> {
  const { branchPattern } = await repositories().getDefaults()
  const [start = ''] = branchPattern.split('{slug}', 1)
  return [start, 'plovin/stage-{stage}', PROPOSALS].filter(Boolean)
}

/** Whether a branch is named like those that the application makes for stages, phases and pull requests. */
export async function isWorkBranch(branch: string): Promise<boolean> {
  const isLike = (start: string) =>
    new RegExp(`^${literally(start).replaceAll('\\{stage\\}', '\\d\\d')}`).test(branch)
  return (await beginnings()).some(isLike)
}

/** Patterns for git that all such branches match, here and on the remote. */
export const workBranches = async (): Promise<string[]> =>
  (await beginnings()).flatMap(start => {
    const pattern = `${start.replaceAll('{stage}', '[0-9][0-9]')}*`
    return [localRef(pattern), remoteRef(pattern)]
  })

import { repositories } from '../checkout-types'

/** Whether the application makes branches of such a name, for stages, phases and pull requests. Nobody's base branch is one of them. */
export async function isWorkBranch(branch: string): Promise<boolean> {
  const [start] = (await repositories().getDefaults()).branchPattern.split('{', 1)
  return branch.startsWith('plovin/') || (!!start && branch.startsWith(start))
}

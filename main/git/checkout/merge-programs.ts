import { type CheckoutHandle, git } from '../commands/git'

/** Whether a program that the user has set merges any of the files: it may need others of the repository, or be one of them. */
export async function usesPrograms(handle: CheckoutHandle, revision: string): Promise<boolean> {
  const { values } = await handle.settings()
  const programs = [...values].flatMap(([setting, given]) => {
    const name = /^merge\.(.+)\.driver$/s.exec(setting)?.[1]
    return name && given.at(-1) !== 'true' ? name : []
  })
  if (!programs.length) return false
  const changed = await git(handle, ['diff', '--name-only', '--no-renames', '-z', `HEAD...${revision}`])
  const args = ['check-attr', '--stdin', '-z', 'merge']
  const { stdout } = await git(handle, args, { input: changed.stdout })
  // A path, "merge", and what is set for it.
  return stdout.split('\0').some((value, at) => at % 3 === 2 && programs.includes(value))
}

import { type CheckoutHandle, must } from './git'

/** For as many files as tests or a package manager may write: a command line has an end, on Windows after some hundred. */
export const FROM_INPUT = ['--pathspec-from-file=-', '--pathspec-file-nul']

/** The next commit gets these files as the last one has them. */
export async function unstage(handle: CheckoutHandle, paths: readonly string[]): Promise<void> {
  if (!paths.length) return
  await must(handle, ['--literal-pathspecs', 'reset', '--quiet', ...FROM_INPUT], { input: paths.join('\0') })
}

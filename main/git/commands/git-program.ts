import { gitTooOld } from '../../../common/node/git-version.mjs'
import { type Env, OS } from '../../core/platform'
import { run, which } from '../../core/process'
import { fail, ok, type Result } from '../../core/result'

/** Paths of git programs whose version was checked. One that was too old is checked again: the user may have updated it. */
const newEnoughPrograms = new Set<string>()

/** The path of this computer's git program, or why it can't be used. */
export async function gitProgram(env: Env): Promise<Result<string>> {
  const bin = await which('git', env)
  if (!bin) {
    const advice = 'Install it with your system’s packages, or from git-scm.com, and try again.'
    return fail('git_failed', `git isn’t installed on ${OS.thisDevice}. ${advice}`)
  }
  if (newEnoughPrograms.has(bin)) return ok(bin)
  const { stdout } = await run(bin, ['--version'], { env, windowsHide: true })
  const problem = gitTooOld(stdout)
  if (problem) return fail('git_failed', `${problem} Update it, then try again.`)
  newEnoughPrograms.add(bin)
  return ok(bin)
}

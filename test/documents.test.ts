import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { scripts } from '../package.json'

const root = join(import.meta.dirname, '..')
const git = (...args: string[]) => execFileSync('git', args, { cwd: root, encoding: 'utf8' }).split('\n')
const paths = git('ls-files', '--cached', '--others', '--exclude-standard').map(path => `/${path}/`)

/** In some file other than a document. */
function isWritten(name: string): boolean {
  try {
    return git('grep', '--untracked', '-lwF', '-e', name, '--', ':!*.md', ':!*.lock').length > 0
  } catch {
    return false
  }
}

test.each(['README.md', 'docs/guide.md'])('what %s names is there', document => {
  const text = readFileSync(join(root, document), 'utf8')
  const links = [...text.matchAll(/\]\((?!https?:)([^)#]+)/g)].map(([, link = '']) => link)
  expect(links.filter(link => !existsSync(join(root, dirname(document), link)))).toEqual([])
  const commands = [...text.matchAll(/npm run ([\w:-]+)/g)].map(([, name = '']) => name)
  expect(commands.filter(name => !(name in scripts))).toEqual([])

  // Paths may leave out their beginning, as in a table of folders.
  const names = [...text.replace(/^```.*?^```/gms, '').matchAll(/`([\w./-]+)(?:\([^`]*\))?`/g)].map(
    ([, name = '']) => name,
  )
  expect(names.length).toBeGreaterThan(10)
  const isThere = (name: string) => paths.some(path => path.includes(`/${name.replace(/\/$/, '')}/`))
  expect(names.filter(name => !isThere(name) && (name.includes('/') || !isWritten(name)))).toEqual([])
})

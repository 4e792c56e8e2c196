import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { scripts } from '../package.json'

const root = join(import.meta.dirname, '..')
/** The lines that git prints. */
const git = (...args: string[]) => execFileSync('git', args, { cwd: root, encoding: 'utf8' }).split('\n')
/** Of all files, as `/test/documents.test.ts/`: a name between slashes is then a whole file or folder. */
const paths = git('ls-files', '--cached', '--others', '--exclude-standard').map(path => `/${path}/`)

/** A function or a setting is there when its name is a word of some file that is no document. */
function isInCode(name: string): boolean {
  try {
    return git('grep', '--untracked', '-lwF', '-e', name, '--', ':!*.md', ':!*.lock').length > 0
  } catch {
    return false
  }
}

test.each(['README.md', 'services/README.md', 'docs/guide.md'])('%s leads to what is there', document => {
  const text = readFileSync(join(root, document), 'utf8')
  const links = [...text.matchAll(/\]\((?!https?:)([^)#]+)/g)].map(([, link = '']) => link)
  expect(links.filter(link => !existsSync(join(root, dirname(document), link)))).toEqual([])

  const commands = [...text.matchAll(/npm run ([\w:-]+)/g)].map(([, name = '']) => name)
  expect(commands.filter(name => !(name in scripts))).toEqual([])
  const settings = new Set(text.match(/PLOVIN_\w+/g))
  expect([...settings].filter(name => !isInCode(name))).toEqual([])
})

test.each(['README.md', 'docs/guide.md'])('what %s names is there', document => {
  const text = readFileSync(join(root, document), 'utf8')
  // Paths may leave out their beginning, as in a table of folders.
  const names = [...text.replace(/^```.*?^```/gms, '').matchAll(/`([\w./-]+)(?:\([^`]*\))?`/g)].map(
    ([, name = '']) => name,
  )
  expect(names.length).toBeGreaterThan(10)
  const isPath = (name: string) => paths.some(path => path.includes(`/${name.replace(/\/$/, '')}/`))
  expect(names.filter(name => !isPath(name) && (name.includes('/') || !isInCode(name)))).toEqual([])
})

test('the page for a team’s server names all its settings', () => {
  const page = readFileSync(join(root, 'services/README.md'), 'utf8')
  const code = readFileSync(join(root, 'services/settings.ts'), 'utf8')
  const settings = [...new Set(code.match(/PLOVIN_\w+/g))]
  expect(settings.length).toBeGreaterThan(5)
  expect(settings.filter(name => !page.includes(`| \`${name}\` `))).toEqual([])
})

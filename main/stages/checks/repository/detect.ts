// Finds out what kind of project the checkout holds, from the files at its root. It comes from others: a link that leads out of
// it isn't followed.

import { readdir } from 'node:fs/promises'
import { basename, posix } from 'node:path'
import { parse } from 'jsonc-parser'
import { readInside } from '../../../git'
import { isObject } from '../../common/text'
import type { PackageManager, RepoFacts } from './records'

const scripted = (base: string) => ['ts', 'mts', 'cts', 'js', 'mjs', 'cjs'].map(end => `${base}.${end}`)

/** The first that is there counts. */
const NAMES = {
  lockfile: [
    ...['pnpm-lock.yaml', 'yarn.lock', 'bun.lockb', 'bun.lock'],
    ...['package-lock.json', 'npm-shrinkwrap.json'],
  ],
  eslint: [
    ...scripted('eslint.config'),
    ...['', '.js', '.cjs', '.json', '.yml', '.yaml'].map(end => `.eslintrc${end}`),
  ],
  biome: ['biome.json', 'biome.jsonc'],
  vitest: [...scripted('vitest.config'), ...scripted('vitest.workspace')],
  jest: [...scripted('jest.config'), 'jest.config.json'],
  playwright: scripted('playwright.config'),
  elsewhere: [
    ...['pnpm-workspace.yaml', 'pyproject.toml', 'requirements.txt', 'setup.py', 'go.mod', 'Cargo.toml'],
    ...['pom.xml', 'build.gradle', 'build.gradle.kts', 'Gemfile', 'composer.json', 'mix.exs'],
    ...['Package.swift', 'pubspec.yaml'],
  ],
  docker: ['Dockerfile', 'dockerfile', 'Containerfile'],
} as const

/** Never fails: what is missing or can't be read isn't there. */
export async function detect(root: string): Promise<RepoFacts> {
  const names = new Set(await readdir(root).catch(() => []))
  const first = (of: keyof typeof NAMES) => NAMES[of].find(name => names.has(name)) ?? null
  const text = (path: string) => readInside(root, path).catch(() => null)
  const [packageText, properties] = await Promise.all([
    text('package.json'),
    text('sonar-project.properties'),
  ])
  const pack = recordIn(packageText)
  const lockfile = first('lockfile')
  return {
    root,
    node: pack && {
      pm: managerOf(lockfile),
      lockfile,
      scripts: textsIn(pack.scripts),
      deps: new Set([pack.dependencies, pack.devDependencies].flatMap(deps => Object.keys(textsIn(deps)))),
      installed: names.has('node_modules'),
      // Its packages may have dependencies where the root has none.
      installs: hasInstall(pack) || names.has('pnpm-workspace.yaml'),
    },
    tsconfigs: names.has('tsconfig.json') ? await projectsOf('tsconfig.json', text) : [],
    eslintConfig: first('eslint') ?? (pack?.eslintConfig ? 'package.json' : null),
    biomeConfig: first('biome'),
    vitestConfig: first('vitest'),
    jestConfig: first('jest'),
    playwrightConfig: first('playwright'),
    dockerfile: first('docker'),
    sonarProperties: properties === null ? null : readProperties(properties),
    elsewhere: first('elsewhere') ?? (pack?.workspaces ? 'package.json' : null),
    name:
      (typeof pack?.name === 'string' && pack.name.replace(/^@[^/]*\//, '').trim()) ||
      basename(root) ||
      'project',
  }
}

const managerOf = (lockfile: string | null): PackageManager =>
  (['pnpm', 'yarn', 'bun'] as const).find(name => lockfile?.startsWith(name)) ?? 'npm'

const PACKAGES = ['dependencies', 'devDependencies', 'optionalDependencies', 'peerDependencies', 'workspaces']
const INSTALL_SCRIPTS = ['preinstall', 'install', 'postinstall', 'prepare']

const hasInstall = (pack: Record<string, unknown>): boolean =>
  PACKAGES.some(field => Object.keys(pack[field] ?? {}).length) ||
  INSTALL_SCRIPTS.some(script => script in textsIn(pack.scripts))

/** With comments and commas at the end, as people write these files. */
function recordIn(text: string | null): Record<string, unknown> | null {
  const value = text === null ? null : parse(text, [], { allowTrailingComma: true })
  return isObject(value) ? value : null
}

const textsIn = (value: unknown): Record<string, string> =>
  isObject(value)
    ? Object.fromEntries(
        Object.entries(value).filter((entry): entry is [string, string] => typeof entry[1] === 'string'),
      )
    : {}

/** A configuration without files of its own only points at the projects that have them, or at others like itself. */
async function projectsOf(config: string, text: (path: string) => Promise<string | null>): Promise<string[]> {
  const projects = new Set<string>()
  const pointers = new Set<string>()
  const look = async (path: string): Promise<void> => {
    const content = await text(path)
    if (content === null || pointers.has(path)) return
    const { references, files, include } = recordIn(content) ?? {}
    const named = [files, include].filter(Array.isArray)
    if (!named.length || named.some(({ length }) => length) || !Array.isArray(references)) {
      projects.add(path)
      return
    }
    pointers.add(path)
    for (const reference of references)
      if (isObject(reference) && typeof reference.path === 'string')
        await look(projectFile(posix.join(posix.dirname(path), reference.path)))
  }
  await look(config)
  return projects.size ? [...projects] : [config]
}

const projectFile = (path: string) => (path.endsWith('.json') ? path : posix.join(path, 'tsconfig.json'))

export function readProperties(text: string): Record<string, string> {
  const lines = text.split('\n').map(line => /^([^\s#!=:][^\s=:]*)\s*[=:]\s*(.*)$/.exec(line.trim()))
  return Object.fromEntries(lines.flatMap(found => (found ? [[found[1]!, found[2]!]] : [])))
}

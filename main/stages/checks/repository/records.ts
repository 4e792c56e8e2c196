// What kind of project the checkout holds, as far as the checks need to know.

import type { Found } from '../../common/records'

export type PackageManager = 'pnpm' | 'yarn' | 'bun' | 'npm'

/** Facts about the whole repository, or about one of its packages alone. */
export interface RepoFacts {
  /** The full path of its folder. */
  root: string
  /** The same in the checkout: "", "apps/web" */
  dir: string
  /** All folders below with scripts, a TypeScript project, a package in another language or an image of their own. These have no such list. */
  packages: RepoFacts[]
  /** Null without a readable package.json. */
  node: {
    pm: PackageManager
    lockfile: string | null
    /** An install above brings its packages as well. */
    isMember: boolean
    /** Which folders below are installed with it: "packages/*" */
    workspaces: readonly string[]
    scripts: Record<string, string>
    deps: ReadonlySet<string>
    isInstalled: boolean
    /** Whether an install brings or does anything. Without packages there is no node_modules afterwards either. */
    hasInstallWork: boolean
  } | null
  /** Null without one of the files that packages of Python have. */
  python: {
    /** The package has settings for this linter. */
    hasRuff: boolean
    /** What its settings leave to be said to this type checker. Null: it has none. */
    mypyArgs: readonly string[] | null
    /** What its tools are run with, where it has a lockfile of one. */
    manager: 'uv' | 'poetry' | null
  } | null
  /** The name of its Go module. */
  goModule: string | null
  /** Why its packages couldn't be installed. */
  installProblem?: Found | null
  /** The TypeScript projects to check. */
  tsconfigs: string[]
  eslintConfig: string | null
  biomeConfig: string | null
  vitestConfig: string | null
  jestConfig: string | null
  playwrightConfig: string | null
  dockerfile: string | null
  composeFile: string | null
  sonarProperties: Record<string, string> | null
  /** The file at the root that tells of code beyond its own package: in workspaces, or in another language. */
  otherCodeFile: string | null
  name: string
}

/** Where there is no checkout yet. */
export const NO_REPO: RepoFacts = {
  root: '',
  dir: '',
  packages: [],
  node: null,
  python: null,
  goModule: null,
  tsconfigs: [],
  eslintConfig: null,
  biomeConfig: null,
  vitestConfig: null,
  jestConfig: null,
  playwrightConfig: null,
  dockerfile: null,
  composeFile: null,
  sonarProperties: null,
  otherCodeFile: null,
  name: 'project',
}

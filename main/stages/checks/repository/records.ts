// What kind of project the checkout holds, as far as the checks need to know.

import type { Found } from '../../common/records'

export type PackageManager = 'pnpm' | 'yarn' | 'bun' | 'npm'

/** Facts about the whole repository, or about one of its packages alone. */
export interface RepoFacts {
  /** The full path of the repository or the package. */
  root: string
  /** Its path in the checkout: "apps/web", and "" for the repository itself. */
  dir: string
  /**
   * The packages below: all folders with a package.json, a TypeScript project, a Dockerfile, or a package in another language, but for
   * examples, test data and what git ignores. Only the repository itself has this list; in its packages, it is empty.
   */
  packages: RepoFacts[]
  /** Null without a readable package.json. */
  node: {
    pm: PackageManager
    lockfile: string | null
    /** The package belongs to a workspace, so that an install in a folder above brings its dependencies, too. */
    isMember: boolean
    /** Patterns for the folders below that are installed together with it: "packages/*" */
    workspaces: readonly string[]
    scripts: Record<string, string>
    deps: ReadonlySet<string>
    /** Whether there is a node_modules folder. */
    isInstalled: boolean
    /** Whether an install does anything. Without dependencies there is no node_modules folder even after it. */
    hasInstallWork: boolean
  } | null
  /** Null: it has none of the files by which a Python package is recognised. */
  python: {
    /** Whether there are settings for Ruff, the linter. */
    hasRuff: boolean
    /** Arguments for mypy, the type checker: "." where the settings don't say what to check. Null: there are no settings for it. */
    mypyArgs: readonly string[] | null
    /** The package manager that has written the lockfile, and that the tools are run with. Null: there is no such lockfile. */
    manager: 'uv' | 'poetry' | null
  } | null
  /** The name of its Go module: "example.com/shop". Null: it isn't one. */
  goModule: string | null
  /** Why its dependencies couldn't be installed. Null or missing: they could be, or nobody has tried. */
  installProblem?: Found | null
  /** The TypeScript projects to check, by their configuration: "tsconfig.app.json" */
  tsconfigs: string[]
  /** What “make test” does: "pytest\npython3 check.py". Null: its Makefile has no such target, or there is none. */
  makeTest: string | null
  eslintConfig: string | null
  biomeConfig: string | null
  vitestConfig: string | null
  jestConfig: string | null
  playwrightConfig: string | null
  dockerfile: string | null
  composeFile: string | null
  sonarProperties: Record<string, string> | null
  /** A file which shows that there is more code than that of the package.json: in a workspace, or in another language. */
  otherCodeFile: string | null
  /** The package's or the folder's name. */
  name: string
}

/** Stands for the facts while there is no checkout yet. */
export const NO_REPO: RepoFacts = {
  root: '',
  dir: '',
  packages: [],
  node: null,
  python: null,
  goModule: null,
  tsconfigs: [],
  makeTest: null,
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

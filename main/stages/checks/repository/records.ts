// What kind of project the checkout holds, as far as the checks need to know.

export type PackageManager = 'pnpm' | 'yarn' | 'bun' | 'npm'

export interface RepoFacts {
  root: string
  /** Null without a readable package.json. */
  node: {
    pm: PackageManager
    lockfile: string | null
    scripts: Record<string, string>
    deps: ReadonlySet<string>
    installed: boolean
    /** Whether an install brings or does anything. Without packages there is no node_modules afterwards either. */
    installs: boolean
  } | null
  /** The TypeScript projects to check. */
  tsconfigs: string[]
  eslintConfig: string | null
  biomeConfig: string | null
  vitestConfig: string | null
  jestConfig: string | null
  playwrightConfig: string | null
  dockerfile: string | null
  sonarProperties: Record<string, string> | null
  /** The file at the root that tells of code beyond its own package: in workspaces, or in another language. */
  elsewhere: string | null
  name: string
}

/** Where there is no checkout yet. */
export const NO_REPO: RepoFacts = {
  root: '',
  node: null,
  tsconfigs: [],
  eslintConfig: null,
  biomeConfig: null,
  vitestConfig: null,
  jestConfig: null,
  playwrightConfig: null,
  dockerfile: null,
  sonarProperties: null,
  elsewhere: null,
  name: 'project',
}

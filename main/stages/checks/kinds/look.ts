// What a check has come to in one package of the repository, and how tools of other languages take part in a check.

import type { NewFinding } from '../../common/records'
import type { CheckContext } from '../definition'
import type { CheckOutcome } from '../records'
import type { RepoFacts } from '../repository/records'

/** The result of a check in one package. */
export interface Look {
  outcome: CheckOutcome
  /** Whether this look has seen another package as well, so that it needs none of its own. */
  covers?(part: RepoFacts): boolean
  /** The test files that have run, by their paths in the package. */
  ranFiles?: readonly string[]
  /** There was nothing to run, as in a package without tests. The outcome only counts if it was like that everywhere. */
  isEmpty?: boolean
  /**
   * Whether the test that an earlier finding is about has passed now. The finding's file is a path in the package. `hasMoved`: the file is
   * gone, so the test may be in another one.
   */
  hasPassed?(finding: NewFinding, hasMoved: boolean): boolean
}

/** A look with the package's folder in the repository: "apps/web", and "" for the root. */
export type Placed = Look & { dir: string }

/** Which test files belong to a language. */
export interface Tests {
  filePattern: RegExp
  /** Whether the package is in that language. */
  owns(part: RepoFacts): boolean
}

/** A tool for products in another language than JavaScript, as Ruff for Python. */
export interface Language {
  /** For a tool that runs tests: packages of which tests have run already aren't looked at again. */
  tests?: Tests
  /** Whether the package has code in this language, and settings for the tool where it needs them. */
  isUsedIn(context: CheckContext): boolean | Promise<boolean>
  look(context: CheckContext): Promise<Look>
}

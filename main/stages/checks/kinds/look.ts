// What one check comes to in one of the repository's packages, and by what.

import type { NewFinding } from '../../common/records'
import type { CheckContext } from '../definition'
import type { CheckOutcome } from '../records'
import type { RepoFacts } from '../repository/records'

/** What a check has come to in one place. */
export interface Look {
  outcome: CheckOutcome
  /** The package needs no look of its own. */
  covers?(part: RepoFacts): boolean
  /** The files in the package with tests that have run. */
  ranFiles?: readonly string[]
  /** Nothing was there to run. That says nothing about the others. */
  isEmpty?: boolean
  /** A test that had failed has passed now. Its file is named as in the package, and may have moved since. */
  hasPassed?(finding: NewFinding, hasMoved: boolean): boolean
}

/** The package's folder. */
export type Placed = Look & { dir: string }

/** The tests in one language. */
export interface Tests {
  filePattern: RegExp
  owns(part: RepoFacts): boolean
}

/** One tool of a language, for one check. */
export interface Language {
  /** Those that it runs: a package has done without where some of its have run already. */
  tests?: Tests
  isUsedIn(context: CheckContext): boolean | Promise<boolean>
  look(context: CheckContext): Promise<Look>
}

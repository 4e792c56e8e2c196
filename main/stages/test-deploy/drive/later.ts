// What the folders behind this one do around a deployment. They hand it in; without them a deployment goes on alone.

import type { StepContext } from '../../../deploy/steps/records'
import type { Stage } from '../../../session/records'
import type { Stage08Memory } from '../memory'
import type { DriveMode, Stage08Event } from '../records'

/** Why a deployment can't succeed. */
export interface Blocked {
  problem: string
  /** The test host's engine doesn't answer. */
  isDockerDown?: boolean
}

interface Around {
  /**
   * Before the first step, on the user's own host: puts right what it can, in the setup too, and tells what it found. The
   * answer is why the deployment can't succeed.
   */
  preflight(
    record: Stage08Memory,
    context: StepContext,
    tell: (event: Stage08Event) => void,
    /** What the version goes without, in sentences. */
    missing: readonly string[],
  ): Promise<Blocked | null>
  /** A deployment begins, and not only the attempt at one. */
  begins(record: Stage08Memory, trigger: 'user' | 'auto', mode: DriveMode): void
  passed(record: Stage08Memory): void
  /** Not after a cancel, nor after a way back. `returned`: the work went back to an earlier stage. */
  failed(record: Stage08Memory, returned: Stage | null): void
}

const around: Around = { preflight: async () => null, begins: () => {}, passed: () => {}, failed: () => {} }

export const handInToDrive = (parts: Partial<Around>): void => void Object.assign(around, parts)

export const aroundDeployment = (): Readonly<Around> => around

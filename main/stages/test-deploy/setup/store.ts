// The setup of a project's test environment, sealed on this computer: nobody else's computer deploys with it, and the values of
// its variables never leave it but for the host.

import type { Result } from '../../../core/result'
import type { DeployRoute } from '../../../deploy/records'
import type { DeploySetup } from '../../../deploy/setup'
import type { SetupInput, SetupView } from '../records'

/** Fails when there is one that can't be opened now: that is not the same as none. */
export async function readSetup(_projectId: string): Promise<Result<DeploySetup | null>> {
  throw new Error('This isn’t built yet.')
}

/** What the input leaves out keeps its value. */
export async function saveSetup(
  _projectId: string,
  _input: SetupInput,
  _route: DeployRoute,
): Promise<Result<DeploySetup>> {
  throw new Error('This isn’t built yet.')
}

/** Adds values that the application has worked out, where nothing is set. */
export async function addDerived(
  _projectId: string,
  _values: Readonly<Record<string, string>>,
): Promise<Result<DeploySetup | null>> {
  throw new Error('This isn’t built yet.')
}

export function viewSetup(_setup: DeploySetup): SetupView {
  throw new Error('This isn’t built yet.')
}

// Production's own setup, so that this stage can warn early of what a release would lack. The release stage reads it, and hands
// in the function for that: it builds on this stage, and can't be imported here.

import type { ProductionSetup } from '../../common/deploying/lacks'

type ReadProduction = (projectId: string) => Promise<ProductionSetup | null>

let readFromRelease: ReadProduction = async () => null

export function handInProduction(reader: ReadProduction): void {
  readFromRelease = reader
}

export const readProduction: ReadProduction = projectId => readFromRelease(projectId).catch(() => null)

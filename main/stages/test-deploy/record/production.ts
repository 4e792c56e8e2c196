// What production has of its own. The stage that releases knows it, and hands it in: here it is told early what a release would lack.

import type { Production } from '../../common/deploying/lacks'

type Read = (projectId: string) => Promise<Production | null>

let read: Read = async () => null

export function handInProduction(given: Read): void {
  read = given
}

export const readProduction: Read = projectId => read(projectId).catch(() => null)

import type { Migration } from '../migrate'

export const team: Migration = {
  number: 4,
  name: 'team',
  async up(_tx) {},
}

export { type Fact, type Outbox, outboxOf } from './outbox'

// Which variables lead to a service that only the compose file has.

import { expect, test } from 'vitest'
import { lacksOf } from './lacks'

test.each([
  ['DB_HOSTNAME', 'postgres', true],
  ['DATABASE_URL', 'postgres://postgres:1@postgres:5432/shop', true],
  ['JDBC_URL', 'jdbc:postgresql://postgres/shop', true],
  ['CACHE', 'postgres:6379', true],
  ['BROKERS', 'a:9092,postgres:9092', true],
  ['DSN', 'ana:1@tcp(postgres:3306)/shop', true],
  ['DSN', 'host=postgres port=5432 user=ana', true],
  ['ConnectionStrings__Shop', 'Server=postgres;Port=5432;User Id=ana', true],
  ['ConnectionStrings__Shop', 'Server=db.example.com;Port=5432;User Id=postgres', false],
  ['DATABASE_URL', 'postgres://postgres:1@db.example.com/postgres', false],
  ['HOME_URL', 'https://postgres.example.com:443', false],
  ['ConnectionStrings__Shop', 'Server=tcp:postgres,1433;Database=shop', true],
  ['PGHOST', 'postgres', true],
  ['BOOTSTRAP_SERVERS', 'postgres', true],
  ['PGUSER', 'postgres', false],
  ['DB_PASS', 'postgres', false],
  ['LOG_CHANNEL', 'postgres', false],
  ['RABBITMQ_VHOST', 'postgres', false],
  ['DB_SCHEMA', 'postgres', false],
  ['SPRING_PROFILES_ACTIVE', 'live,postgres', false],
  ['CACHE_SERVERS', 'cache, postgres', true],
  ['MONGO', 'mongodb://ana:1@cache,postgres/shop', true],
  ['DB_NAME', 'postgres', false],
  ['DB_CONNECTION', 'postgres', false],
])('%s=%s', (name, value, leadsToService) => {
  // No extraHosts are given here. A service whose name production knows as a host of its own isn't
  // reported as astray, and the rows with true would fail.
  const { astray } = lacksOf({ env: { [name]: value } }, { services: ['postgres'] })
  expect(astray).toEqual(leadsToService ? [{ name, service: 'postgres' }] : [])
})

/*
 * Checks the policy's two header hooks as plain functions: what an answer gains on its way to the
 * page, and what a request says of its origin.
 */
import { expect, test } from 'vitest'
import { webRequestPolicy } from './webRequestPolicy.ts'

const added = {
  'Access-Control-Allow-Origin': ['*'],
  'Access-Control-Allow-Methods': ['GET, POST'],
  'Access-Control-Allow-Headers': ['x-requested-with, Content-Type, Authorization, X-ZMBX-Auth'],
}

// Plain http answers from this computer gain the headers they lack; those already there count in
// whatever case they are written, and repeated values or names merge into one. Https and a host
// that merely begins with localhost pass unchanged.
test.each([
  ['http://127.0.0.1:8188/view', { 'Content-Type': ['image/png'] }, { 'Content-Type': ['image/png'], ...added }],
  ['http://localhost:1/', {}, added],
  [
    'http://localhost:1/',
    {
      'access-control-allow-origin': ['http://localhost:5173'],
      'access-control-allow-methods': ['GET', 'POST'],
      'X-A': ['1'],
      'x-a': ['2'],
    },
    {
      'access-control-allow-origin': ['http://localhost:5173'],
      'access-control-allow-methods': ['GET, POST'],
      'X-A': ['1, 2'],
      'Access-Control-Allow-Headers': added['Access-Control-Allow-Headers'],
    },
  ],
  ['https://localhost:1/', { A: ['1', '2'] }, { A: ['1', '2'] }],
  ['http://localhost.example.org/', {}, {}],
  ['https://zembrix.localhost/', {}, {}],
])('the answer of %s with %j arrives with %j', (url, headers, expected) => {
  expect(webRequestPolicy.responseHeaders?.({ url, headers })).toEqual(expected)
})

test("requests don't tell which page they come from", () => {
  // The lowercase name has to go too, or the request would carry two origins.
  const headers = { origin: 'https://zembrix.localhost', Accept: '*/*' }
  const request = { url: 'http://localhost:1/', method: 'GET', headers }
  expect(webRequestPolicy.requestHeaders?.(request)).toEqual({ Accept: '*/*', Origin: '*' })
})

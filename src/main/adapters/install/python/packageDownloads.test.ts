/*
 * Feeds made-up uv output and cache sizes to the download counter and checks each progress report.
 */
import { expect, test } from 'vitest'
import { createPackageDownloads } from './packageDownloads.ts'

test('tells how far the packages are by what uv says and by how its cache grows, and never goes back', () => {
  const told: string[] = []
  const megabyte = 2 ** 20
  const { hear, tell } = createPackageDownloads(
    (received, total) => told.push(`${Math.round(received / megabyte)} of ${Math.round(total / megabyte)}`),
    async () => 0,
    AbortSignal.abort(),
  )
  hear('Resolved 3 packages in 150ms')
  hear('Downloading torch (900.0MiB)')
  hear('Downloading numpy (100.0MiB)')
  // Unpacked size is divided by 1.8: 180 gives 100, and 9000 gives 5000, held at 99% of 1000, so
  // 990.
  tell(180 * megabyte)
  hear(' Downloaded numpy')
  tell(0)
  tell(9000 * megabyte)
  hear(' Downloaded torch')
  tell(1800 * megabyte)
  expect(told).toEqual(['100 of 1000', '100 of 1000', '990 of 1000', '1000 of 1000'])
})

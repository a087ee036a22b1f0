// Runs under Linux, beside the application, which installs llama.cpp from here. Prints its port. The argument is the archive.
import { readFileSync } from 'node:fs'
import { createServer } from 'node:http'

const archive = readFileSync(process.argv[2])
const server = createServer((request, response) => {
  if (!request.url.includes('/llama.cpp/releases/download/')) return response.writeHead(404).end()
  response.writeHead(200, { 'content-length': archive.length }).end(archive)
})
server.listen(0, '127.0.0.1', () => console.log(server.address().port))

/** Listens in the network that it was started in, and hands the open ports to the process that started it. */
import { createServer, type Server } from 'node:net';

for (const { address, port } of JSON.parse(process.argv[2]!) as { address: string; port: number }[]) {
  const server = await new Promise<Server>((done) => {
    const opened = createServer().listen(port, address, () => done(opened));
  });
  await new Promise((done) => process.send!('open', server, {}, done));
}
process.on('disconnect', () => process.exit());

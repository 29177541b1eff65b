/*
 * Starts the service from the command line, or prints the help text and exits. After the start it
 * adds samples, then scenarios, then prints the connection facts as one line of JSON, and keeps
 * running until a signal stops it.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { parseArgs } from 'node:util';
import { startService } from './startService';

const usage = `Usage: npm run service -- [options]
  --data DIR       where the certificate and all files are kept
  --port N         the port to listen on (any free one)
  --slow           tasks take about five seconds, as for a person trying the client
  --scenario NAME  starts with a situation, such as replyLost; also as the JSON that the control address takes
  --samples        the main account has tasks, tickets, canvases and more to look at
  --plain          results are flat colours
  --help           this text`;

/**
 * `parseArgs` is strict by default and throws on an option that isn't listed here.
 */
const { values } = parseArgs({
  options: {
    data: { type: 'string', default: join(homedir(), '.cache', 'orvanta-service') },
    port: { type: 'string', default: '0' },
    slow: { type: 'boolean', default: false },
    scenario: { type: 'string', multiple: true, default: [] },
    samples: { type: 'boolean', default: false },
    plain: { type: 'boolean', default: false },
    help: { type: 'boolean', default: false },
  },
});

if (values.help) {
  console.log(usage);
} else {
  const service = await startService({
    data: values.data,
    port: Number(values.port),
    slow: values.slow,
    plain: values.plain,
  });
  // Takes the two functions and `origin` out, so that `ready` holds just what gets printed.
  const { stop, origin, addScenario, ...ready } = service;
  if (values.samples) await (await import('./samples/addSamples')).addSamples(service);
  // After the samples, which would use them up.
  for (const order of values.scenario)
    addScenario(order.startsWith('{') ? JSON.parse(order) : { name: order });
  // One line, which is also the client's development setting.
  console.log(JSON.stringify(ready));
  // `once` removes its listener, so a second signal of the same kind during `stop` ends the
  // process at once.
  for (const signal of ['SIGINT', 'SIGTERM'] as const) {
    process.once(signal, () => stop().then(() => process.exit(0)));
  }
}

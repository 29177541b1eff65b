import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { OrderRunner } from '../../forms/batch/PictureBatch';
import type { BuildRequests } from '../../tasks/generation-v2/chooseRequests';
import { isUnsent, type PendingImageRequest } from '../../tasks/generation-v2/PendingImageRequest';
import type { GenerationRunner } from '../../tasks/generation-v2/useGenerationV2Workflow';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import type { Message } from '../../ui/Tone';
import type { PackagePicture } from './packagePictures';
import type { PackageStep } from './packageSteps';
import { folderWithin, isWithin } from './packageTasks';

export type PackageRunners = Readonly<Record<PackageStep, GenerationRunner>>;

/** That the form has changed before its order was sent, which the press no longer tells then. */
export const outdatedOrder = (runners: PackageRunners): Message | undefined =>
  Object.values(runners).find(({ message }) => message.reason === 'outdated')?.message;

/**
 * The runners of the steps as one, for the pictures of a form. Nothing is sent unless every picture has been priced;
 * `onSending` gets the promise of the rest.
 */
export function joinRunners(
  runners: PackageRunners,
  pictures: readonly PackagePicture[],
  outputRoot: string,
  onSending: (sending: Promise<unknown>) => void = () => {},
): OrderRunner {
  const all = Object.values(runners);
  const pending = all.flatMap((runner) => runner.pending);
  const steps = new Map<string, string>(pictures.map(({ key, step }) => [key, step]));

  /** `quote` returns nothing for a runner that has no part in it. */
  async function sendTogether(
    quote: (runner: GenerationRunner, step: string) => ReturnType<GenerationRunner['beginQuote']> | undefined,
  ): Promise<undefined> {
    const orders = Object.entries(runners).flatMap(([step, runner]) => {
      const review = quote(runner, step);
      return review ? [{ runner, review }] : [];
    });
    const reviews = await Promise.all(orders.map(({ review }) => review));
    if (!reviews.every((review) => review?.failures.length === 0))
      throw new UserRefusal('整包费用核算未全部通过，尚未提交生成');
    const sending = Promise.all(orders.map(({ runner }) => runner.confirmQuote()));
    onSending(sending);
    await sending;
  }

  return {
    busy: all.some(({ busy }) => busy),
    pending,
    beginQuote(build, { asked }) {
      // What was prepared for another root is made anew, since a package has one folder.
      const prepared = pending
        .filter((request) => isUnsent(request) && isWithin(outputRoot, request))
        .map(({ details }) => details?.pictureKey);
      const missing = asked.filter((key) => !prepared.includes(key));
      // The products' folders and photos serve all steps.
      let built: Promise<PendingImageRequest[]> | undefined;
      const buildOwn: BuildRequests = async (keys) => {
        built ??= build(missing);
        return (await built).filter(({ details }) => keys.includes(details?.pictureKey ?? ''));
      };
      return sendTogether((runner, step) => {
        const own = asked.filter((key) => steps.get(key) === step);
        if (own.length === 0) return undefined;
        void runner.cancelReplaced(missing);
        return runner.beginQuote(buildOwn, { asked: own, quoteOnly: true });
      });
    },
    async cancelReplaced(keys) {
      for (const runner of all) await runner.cancelReplaced(keys);
    },
    recoverPending: (ids = []) =>
      sendTogether((runner) => {
        const own = runner.pending.filter(({ id }) => ids.includes(id)).map(({ id }) => id);
        const outputDir = (task: GenerationTask) => outputRoot && folderWithin(outputRoot, task);
        return own.length > 0 ? runner.recoverPending(own, { quoteOnly: true, outputDir }) : undefined;
      }),
  };
}

/*
 * Simulates a user who orders picture packages for one or two products, with two kinds of pictures
 * for each. Every pair of product and step is an item, named like its card, and cards and requests
 * are mapped back to that name. A press turns the missing items into an order, fills in the
 * settings and hands the resulting pictures to the page. On the newer engine each step has its own
 * runner, and these are joined so that the page sees a single one.
 */
import { rememberPress } from '../../../pages/forms/batch/lastPress';
import { joinRunners, type PackageRunners } from '../../../pages/product/package/joinRunners';
import {
  emptyPackageForm,
  type PackageEngine,
  type PackageOrder,
  selectedSteps,
} from '../../../pages/product/package/PackageForm';
import { PackageProgress } from '../../../pages/product/package/PackageProgress';
import { packageWorkflow } from '../../../pages/product/package/packageJournals';
import { createPictureList, type PackagePicture } from '../../../pages/product/package/packagePictures';
import { keepLegacyReports } from '../../../pages/product/package/packageReports';
import { packageRoutes } from '../../../pages/product/package/packageRoutes';
import {
  PACKAGE_STEP_FOLDERS,
  PACKAGE_STEP_ORDER,
  type PackageStep,
} from '../../../pages/product/package/packageSteps';
import { preparePackageResult } from '../../../pages/product/package/preparePackageResult';
import {
  packageParts,
  type StoredPackageForm,
  storedPackageForm,
  storedPictureKeys,
  withStoredForm,
} from '../../../pages/product/package/storedPackageForm';
import { aPhoto } from '../forms/photoPages';
import { takenSettings } from '../forms/takenSettings';
import { isRunning, isUnanswered } from '../items/ItemUser';
import { itemFlow, photoOfRequest } from '../items/itemFlow';
import { startPress } from '../items/startPress';
import { startRunner } from '../items/startRunner';

/**
 * Two workspaces lead to the main images. A workspace that isn't listed yields undefined, for
 * which `itemOf` falls back to the SKU images.
 */
const STEPS_BY_WORKSPACE: Readonly<Record<string, PackageStep>> = {
  product: 'main_images',
  product_main: 'main_images',
  white_bg: 'white_bg',
  detail: 'detail_images',
  image: 'sku_images',
};

/** As in the title of its card. */
const itemOf = (product: string, step: PackageStep = 'sku_images'): string =>
  `${product} · ${PACKAGE_STEP_FOLDERS[step]}`;

/** The missing steps of the first product that lacks any, for all products that lack just these. */
function fillOrder(
  products: readonly string[],
  items: readonly string[],
  engine: PackageEngine,
): PackageOrder {
  // Follows the fixed order of the steps and not that of the items, so two products with the same
  // gaps give the same list.
  const stepsOf = (product: string) =>
    PACKAGE_STEP_ORDER.filter((step) => items.includes(itemOf(product, step)));
  // If the cup lacks two steps and the pot only one of them, the order covers the cup alone, and
  // the pot's turn comes with a later press. One order for both would make a picture of the pot
  // again.
  const steps = products.map(stepsOf).find(({ length }) => length > 0) ?? [];
  const order: PackageOrder = {
    ...emptyPackageForm,
    engine,
    products: products
      .filter((name) => stepsOf(name).join() === steps.join())
      .map((name) => ({ id: name, name, file: aPhoto(`${name}.png`) })),
    businessMode: 'domestic',
    outputRoot: '/package',
    operator: '',
  };
  return withSteps(order, steps);
}

/** What the user adds for all products. */
const withHints = (order: PackageOrder): PackageOrder => ({
  ...order,
  main_images: { ...order.main_images, productHint: '礼盒装' },
  white_bg: { ...order.white_bg, productType: '杯具' },
  detail_images: { ...order.detail_images, productHint: '礼盒装' },
  sku_images: { ...order.sku_images, ratio: '3:4' },
});

/**
 * Sets the tick of every step, so steps ticked before but not listed are switched off. Their other
 * settings stay.
 */
const withSteps = (order: PackageOrder, steps: readonly (PackageStep | undefined)[]): PackageOrder => ({
  ...order,
  ...Object.fromEntries(
    PACKAGE_STEP_ORDER.map((step) => [step, { ...order[step], enabled: steps.includes(step) }]),
  ),
});

/** The order with the settings that the user takes over or enters. Only the steps that it asks for are ticked. */
function withTakenSettings(
  asked: PackageOrder,
  steps: readonly (PackageStep | undefined)[],
  isFirst: boolean,
) {
  // Settings must be remembered under the same place from which they are taken, or a later press
  // wouldn't find them.
  const place = ['product_package', 'domestic'] as const;
  const photos = asked.products.map(({ file }) => file);
  // The keys of the pictures depend on the settings, so they are worked out anew for each stored
  // form.
  const keysWith = (stored: StoredPackageForm) => storedPictureKeys(photos, stored, 'domestic');
  // Ticks both steps of the history, even if just one is still missing, so that the settings are
  // compared and entered for the whole package.
  const form = withSteps(asked, steps);
  const taken = takenSettings(place, keysWith, !isFirst, {
    first: storedPackageForm(form),
    entered: storedPackageForm(withHints(form)),
  });
  // The stored form brings its own ticks along. They are reset to the steps asked for, or finished
  // pictures would be ordered again.
  const order = withSteps({ ...asked, ...withStoredForm(asked, taken) }, selectedSteps(asked));
  return { order, remember: () => rememberPress(place, storedPackageForm(order), keysWith, packageParts) };
}

/** One or two products and two of the four steps, on either engine. */
export const productPackage = itemFlow({ name: 'productPackage', histories: 40 }, ({ chance }) => {
  const isV2 = chance.happens(0.5);
  const products = chance.happens(0.25) ? ['cup', 'pot'] : ['cup'];
  const first = chance.between(0, 3);
  // The second step lies one to three places further on, wrapping around, so it differs from the
  // first. With a first of 2 and a distance of 3, place 5 becomes 1.
  const steps = [first, first + chance.between(1, 3)].map((place) => PACKAGE_STEP_ORDER[place % 4]);
  const all = products.flatMap((product) => steps.map((step) => itemOf(product, step)));
  return {
    items: all,
    // Keeps the first two parts of the title, so 'a · b · c' becomes 'a · b'. A card without a
    // title yields an empty string, which matches no item.
    itemOfCard: ({ title = '' }) => title.split(' · ', 2).join(' · '),
    itemOfRequest: (request) =>
      itemOf(photoOfRequest(request), STEPS_BY_WORKSPACE[String(request.workspace)]),
    bridge: () => ({
      productPackagePrepareDirectory: async (folder: { parentDir: string; folderName: string }) => ({
        outputDir: `${folder.parentDir}/${folder.folderName}`,
      }),
      productPackageWriteFiles: async () => ({ written: [] }),
    }),
    open(signIn) {
      const { api } = signIn;
      const draftRevisionRef = { current: 0 };
      const options = { draftRevisionRef, prepareResult: preparePackageResult };
      // The runners of the other steps would only ask for the capabilities.
      const used = PACKAGE_STEP_ORDER.filter((step) => isV2 && steps.includes(step));
      const started = used.map((step) => ({ step, ...startRunner(signIn, packageWorkflow(step), options) }));
      const onEach = (action: 'edit' | 'cancel' | 'close') => () => {
        for (const each of started) each[action]();
      };
      // Asks each runner again on every call, as a kept result would show the page an outdated
      // state.
      const runners = () =>
        Object.fromEntries(started.map(({ step, runner }) => [step, runner()])) as PackageRunners;
      const stopReports = keepLegacyReports('domestic', () => {});
      // Replaced by each press and read by `runner` below, so the joined runner always works with
      // the latest order.
      let pictures: PackagePicture[] = [];
      const page = startPress(signIn, 'product_package', {
        runner: () => joinRunners(runners(), pictures, '/package'),
        unsent: () => started.flatMap((each) => each.unsent()),
        edit: onEach('edit'),
        cancel: onEach('cancel'),
        close() {
          onEach('close')();
          stopReports();
        },
      });
      return {
        ...page,
        // Stands after the spread, so this rule replaces any that the page brings along.
        waitsFor: (task) => isUnanswered(task) || isRunning(task),
        press(items, isImpatient) {
          const asked = fillOrder(products, items, isV2 ? 'image_gpt_2_5' : 'legacy');
          // Settings count as entered for the first time only on a patient press with every item
          // still missing. Any other press has to take over earlier ones.
          const { order, remember } = withTakenSettings(
            asked,
            steps,
            !isImpatient && items.length === all.length,
          );
          // Assigned before the press, so the joined runner already knows these pictures when the
          // page asks for it.
          pictures = order.products.flatMap(createPictureList(order));
          const form = {
            sources: pictures,
            keys: pictures.map(({ key }) => key),
            isV2,
            outputDir: '',
            remember,
          };
          // Every press gets a progress object of its own, so the counts of an earlier order don't
          // carry over.
          return page.press(form, packageRoutes(api, order, new PackageProgress()), isImpatient);
        },
      };
    },
  };
});

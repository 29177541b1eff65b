import type { BusinessMode } from '../../../contracts/values/businessMode';
import { asArray } from '../../../contracts/values/records';
import { SETTINGS_RESTORED, unfinishedSettings } from '../../forms/batch/lastPress';
import { fileAddress } from '../../tasks/records/requestKey';
import type { Message } from '../../ui/Tone';
import { emptyPackageForm, type PackageForm, type PackageProductItem } from './PackageForm';
import { createPictureList } from './packagePictures';
import { PACKAGE_STEP_ORDER } from './packageSteps';

/** A form as it is stored at a press: each value by itself, the names of the products, and no content of files. */
export type StoredPackageForm = Readonly<Record<string, unknown>>;

type ProductName = readonly [photo: string, name: string];

const REFERENCES = 'sku_images.referenceFiles';

export function storedPackageForm(form: PackageForm): StoredPackageForm {
  const values = PACKAGE_STEP_ORDER.flatMap((step) =>
    Object.entries(form[step]).map(([field, value]) => [`${step}.${field}`, value]),
  );
  return {
    engine: form.engine,
    names: form.products.map(({ file, name }): ProductName => [fileAddress(file), name]),
    ...Object.fromEntries(values),
    // As much as `fileAddress` needs.
    [REFERENCES]: form.sku_images.referenceFiles.map(({ name, size, type }) => ({ name, size, type })),
  };
}

/** With the stored references, which are only good for the keys of pictures. */
function restoredForm(form: PackageForm, stored: StoredPackageForm): PackageForm {
  const steps = PACKAGE_STEP_ORDER.map((step) => [
    step,
    Object.fromEntries(Object.keys(form[step]).map((field) => [field, stored[`${step}.${field}`]])),
  ]);
  return { ...form, engine: stored.engine, ...Object.fromEntries(steps) };
}

/** Gives products the names that their photos had. A photo can be there under several: each is given before one repeats. */
export function withStoredNames(
  items: readonly PackageProductItem[],
  stored: StoredPackageForm = {},
): PackageProductItem[] {
  const names = asArray(stored.names) as ProductName[];
  const left = [...names];
  return items.map((item) => {
    const isOfPhoto = ([photo]: ProductName) => photo === fileAddress(item.file);
    const place = left.findIndex(isOfPhoto);
    const [known] = place < 0 ? names.filter(isOfPhoto) : left.splice(place, 1);
    return known ? { ...item, name: known[1] } : item;
  });
}

/** The form with which these photos were last ordered, when that order isn't complete and the user has changed nothing. */
export const unfinishedPackageForm = (
  form: PackageForm,
  photos: readonly PackageProductItem[],
  businessMode: BusinessMode,
): StoredPackageForm | undefined => {
  // Products that are listed already have no part in it.
  const { names, ...now } = storedPackageForm(form);
  return unfinishedSettings(
    ['product_package', businessMode],
    { first: storedPackageForm(emptyPackageForm), now },
    (stored) => {
      const picturesOf = createPictureList({ ...restoredForm(form, stored), businessMode });
      return withStoredNames(photos, stored).flatMap((item, index) =>
        picturesOf(item, index).map(({ key }) => key),
      );
    },
  );
};

/** The form takes over the stored values. References have to be chosen again. */
export function restorePackageForm(
  form: PackageForm,
  stored: StoredPackageForm,
): { form: PackageForm; message: Message } {
  const { referenceFiles } = form.sku_images;
  const restored = restoredForm(form, stored);
  const lacksReferences = restored.sku_images.referenceFiles.length > referenceFiles.length;
  return {
    form: { ...restored, sku_images: { ...restored.sku_images, referenceFiles } },
    message: lacksReferences
      ? { text: `${SETTINGS_RESTORED.text}；SKU 风格参考图需要重新选择`, tone: 'warning' }
      : SETTINGS_RESTORED,
  };
}

import type { Wallet } from '../../../contracts/values/points';
import type { RechargePackage, RechargePackageGroup } from './parseRechargePackages';

export const walletName = (wallet: Wallet | undefined): string => (wallet === 'video' ? '视频' : '图片');

/** The groups that hold packages of the wallet, with only those. */
export const groupsOfWallet = (
  groups: readonly RechargePackageGroup[],
  wallet: Wallet,
): RechargePackageGroup[] =>
  groups
    .map((group) => ({
      ...group,
      packages: group.packages.filter(({ walletType }) => walletType === wallet),
    }))
    .filter(({ packages }) => packages.length > 0);

export function promotionLabel({ primaryFlag, recommendFlag }: RechargePackage): string {
  if (primaryFlag) return '主推';
  return recommendFlag ? '推荐' : '';
}

/** The user's choice while it is on offer, else the most suitable package. */
export function selectedPackage(
  groups: readonly RechargePackageGroup[],
  chosenId: string | null,
): RechargePackage | undefined {
  const packages = groups.flatMap((group) => group.packages);
  const onSale = packages.filter(({ canPurchaseFlag }) => canPurchaseFlag);
  return (
    packages.find(({ packageId }) => packageId === chosenId) ??
    onSale.find(promotionLabel) ??
    onSale[0] ??
    packages[0]
  );
}

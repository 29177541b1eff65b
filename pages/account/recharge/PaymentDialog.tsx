import { ArrowUpRight, FileImage } from 'lucide-react';
import { normalizeExternalUrl } from '../../api/openExternalLink';
import { useShown } from '../../base/shown';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { DropArea } from '../../ui/DropArea';
import { StatusChip } from '../../ui/StatusChip';
import { StatusLine } from '../../ui/StatusLine';
import { UploadLabel } from '../../ui/UploadLabel';
import { useBrokenPicture } from '../../ui/useBrokenPicture';
import styles from './PaymentDialog.module.css';
import { walletName } from './packageChoice';
import type { Payment, Recharge } from './Recharge';

interface PaymentDialogProps {
  recharge: Recharge;
  payment: Payment;
  onOpenTickets: () => void;
}

export function PaymentDialog({
  recharge,
  payment: { step, ticket, files, message },
  onOpenTickets,
}: PaymentDialogProps) {
  const submitted = step === 'submitted';
  const facts = [
    ['工单号', ticket.ticketId],
    ['申请号', ticket.requestId],
    ['套餐', ticket.packageName],
    ['到账钱包', `${walletName(ticket.walletType)}点数`],
    ['付款金额', ticket.paymentAmount],
    ['收款信息', ticket.paymentAccount],
  ].filter(([, value]) => value);

  return (
    <Dialog
      title="充值付款"
      description="请扫码付款，付款完成后上传截图，管理员核对后入账。"
      width={720}
      open={useShown()}
      buttonsOnly={!submitted}
      onClose={recharge.closePayment}
      footer={
        <>
          <Button onClick={recharge.closePayment}>关闭</Button>
          {ticket.ticketId && (
            <Button look="strong" onClick={onOpenTickets}>
              进入工单中心
            </Button>
          )}
          <Button
            look="strong"
            disabled={submitted || (files.length === 0 && '请先选择付款截图。')}
            busy={step === 'submitting'}
            busyText="正在提交工单"
            onClick={recharge.submitPaymentProof}
          >
            {submitted ? '已提交' : '提交付款截图'}
          </Button>
        </>
      }
    >
      <div className={styles.status}>
        <p className={styles.state}>
          <span>工单状态：</span>
          <StatusChip
            label={submitted ? '已提交' : '待上传付款截图'}
            tone={submitted ? 'success' : 'warning'}
          />
        </p>
        {facts.map(([label, value]) => (
          <p key={label}>
            <span>{label}：</span>
            {value}
          </p>
        ))}
        <b>{ticket.message}</b>
      </div>
      <div className={styles.columns}>
        <div className={styles.column}>
          <h3>付款二维码</h3>
          <PaymentCode address={normalizeExternalUrl(ticket.paymentQrUrl)} />
          {ticket.paymentUrl && (
            <Button
              look="quiet"
              size="small"
              icon={ArrowUpRight}
              onClick={() => recharge.openPaymentLink(ticket.paymentUrl)}
            >
              打开付款链接
            </Button>
          )}
        </div>
        <div className={styles.column}>
          <h3>上传付款截图</h3>
          <small>支持 PNG / JPG / JPEG / WEBP。上传截图后才会创建充值工单并提交给管理员。</small>
          <DropArea
            label="付款截图"
            multiple
            disabled={step !== 'awaitingProof'}
            className={styles.drop}
            onFiles={recharge.chooseProofs}
          >
            <UploadLabel>选择截图</UploadLabel>
          </DropArea>
          <ul className={styles.files}>
            {files.map(({ name, size, lastModified }) => (
              <li key={`${name}:${size}:${lastModified}`}>
                <FileImage aria-hidden />
                <span>{name}</span>
                <small>{Math.max(1, Math.round(size / 1024))} KB</small>
              </li>
            ))}
          </ul>
          <StatusLine message={message} />
        </div>
      </div>
    </Dialog>
  );
}

function PaymentCode({ address }: { address: string }) {
  const [broken, setBroken] = useBrokenPicture();
  if (!address)
    return <StatusLine tone="warning" message="服务端套餐未返回付款二维码，请刷新套餐或联系管理员配置。" />;
  if (address === broken)
    return <StatusLine tone="warning" message="付款二维码加载失败，请检查网络后重新打开，或联系管理员。" />;
  return (
    <img
      className={styles.code}
      src={address}
      alt="付款二维码"
      draggable={false}
      onError={() => setBroken(address)}
    />
  );
}

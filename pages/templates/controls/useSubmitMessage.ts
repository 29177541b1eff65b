import { useEffect, useEffectEvent, useState } from 'react';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import { type Message, noMessage } from '../../ui/Tone';

/** Runs the action of a dialog and holds its message. After a success, `onDone` follows once there was time to read. */
export function useSubmitMessage(readingMs: number, onDone: () => void) {
  const [busy, setBusy] = useState(false);
  const [message, setMessage] = useState(noMessage);
  const done = useEffectEvent(onDone);
  useEffect(() => {
    if (message.tone !== 'success') return;
    const timer = setTimeout(done, readingMs);
    return () => clearTimeout(timer);
  }, [message, readingMs]);

  const submit = async (action: () => Promise<Message>) => {
    if (busy || message.tone === 'success') return;
    setBusy(true);
    setMessage(noMessage);
    setMessage(await action().catch((error) => failureMessage(error)));
    setBusy(false);
  };
  return { busy, message, submit };
}

"""What the programs in this folder share: servers, commands, and totals."""
import contextlib, os, subprocess, tempfile


@contextlib.contextmanager
def own_server():
    """Starts a server of its own for `zolt`, unless ZOLT_PORT names one that is already running."""
    if 'ZOLT_PORT' in os.environ:
        yield
        return
    with tempfile.TemporaryDirectory() as keys:
        server = subprocess.Popen(['zoltserver', '--port', '0', '--keys', keys], stdout=subprocess.PIPE, text=True)
        try:
            os.environ['ZOLT_PORT'] = server.stdout.readline().split()[-1]
            yield
        finally:
            del os.environ['ZOLT_PORT']
            server.kill()
            server.wait()


def run(*words):
    return subprocess.run(['zolt', *words], stdout=subprocess.PIPE, stderr=subprocess.PIPE, encoding='utf-8')


def print_totals(texts, refused, told, wrong):
    """Prints how many texts were understood, refused, answered with a note, or wrongly without one."""
    print(f'{texts} texts: {texts - refused - told - wrong} understood, {refused} refused, {told} told, '
          f'{wrong} wrong without a message')

#!/usr/bin/env python3
"""Plays whole runs with the records of content/SO: python3 tools/balance/balance_sim.py [runs per policy]

Left out: loot skills (a flat gain a round stands for them), enemy traits, statuses, obstacles and
their coins, knockback, selling, shop locks, bullets in flight, and the princess's footwork.
"""
import json, math, pathlib, random, statistics, sys
from collections import namedtuple
from multiprocessing import Pool
from types import SimpleNamespace

Tower = namedtuple('Tower', 'rank cells price health attack speed range clip load bullets pierce crit')
Gene = namedtuple('Gene', 'rank price health attack speed range bullets pierce crit critDamage cells', defaults=[1])
Enemy = namedtuple('Enemy', 'health speed damage rate reach')      # rate 0: explodes
# What the values of a gene's MechParams change, by position.
GAINS = {
    'P_AlloyArmorPlate': ('attack', 'range'), 'P_Scope': ('range',), 'P_Spring': ('range',), 'P_VortexVane': ('speed',),
    'P_TransparentCrystal': ('crit',), 'P_SparkleFiber': ('critDamage',), 'P_ArmorPiercingRound': ('pierce', 'attack'),
    'P_LuckyClip': ('attack', 'bullets')}


def Records(folder):
    """The records that a new run can meet, by id."""
    records = [json.loads(file.read_text()) for file in sorted((CONTENT / folder).glob('*.json'))]
    return {r['ID']: r for r in records if folder == 'Enemys' or 'Normal' in r.get('Tags', ())}


def Cells(shape):
    size, _, mask = shape[1:].partition('_')
    return mask.count('1') or math.prod(map(int, size.split('x')))


def ReadTower(r):
    load = r.get('LoadDuration', 0)
    if 'Charging' in r.get('MechanismExplanationTypes', ()):       # here 1 / speed + load is the charge
        load -= 1 / r['AttackSpeed']
    return Tower(int(r['RankLevel'][-1]), Cells(r['Shape']), r['BuyCost'], r['Hp'], r['Atk'], r['AttackSpeed'], r['AttackRange'],
                 r.get('ClipCapacity', 1), load, r.get('BulletNum', 1), r.get('BulletPenetrationNum', 0), r.get('CriHitRate', 0))


def ReadGene(id, r):
    values = [float(entry.split(',')[1]) for entry in r['MechParams'].split(';')]
    gain = dict.fromkeys(('attack', 'speed', 'range', 'bullets', 'pierce', 'crit', 'critDamage'), 0) | dict(zip(GAINS[id], values))
    gain |= {'critDamage': gain['critDamage'] / 100, 'bullets': int(gain['bullets']), 'pierce': int(gain['pierce'])}
    return Gene(r['RankLevel'] + 1, r['BuyCost'], r['Hp'], **gain)


def ReadEnemy(r):
    kind = r.get('AttackType', ['Melee'])[0]
    if kind == 'Suicide':
        return Enemy(r['Hp'], r['MoveSpeed'], r['SuicideDamage'], 0, r['SuicideTriggerRange'])
    return Enemy(r['Hp'], r['MoveSpeed'], r[kind + 'Damage'], r[kind + 'AttackSpeed'], r[kind + 'AttackRange'])


CONTENT = pathlib.Path(__file__).resolve().parents[2] / 'content' / 'SO'
# The model knows only plain guns and walls, and only recipes of towers.
PLAIN = {id: r for id, r in Records('Towers').items()
         if 'MechParams' not in r and all(part.startswith('T_') for part in r.get('CombFormula', ()))}
TOWERS = {id: ReadTower(r) for id, r in PLAIN.items()}
RECIPES = {tuple(r['CombFormula']): id for id, r in PLAIN.items() if 'CombFormula' in r}
GENES = {id: ReadGene(id, r) for id, r in Records('Genes').items() if id in GAINS}
RECORDS = {**TOWERS, **GENES}
C, S, A, X, K, B = 'Common', 'Strong', 'Archer', 'Suicider', 'Knight', 'B_ShieldHero'
ENEMIES = {id: ReadEnemy(r) for id, r in Records('Enemys').items() if id in (C, S, A, X, K, B)}
Round = namedtuple('Round', 'coins health sides weights points')   # points: kind, count, first second, seconds between
ROUNDS = [
    Round(10, 1.0, 1, (100, 0, 0, 0), [(C, 10, 0, 2)]),
    Round(8, 1.3, 1, (90, 10, 0, 0), [(C, 14, 0, 1.8)]),
    Round(9, 1.7, 1, (80, 20, 0, 0), [(C, 14, 0, 1.6), (S, 3, 8, 5)]),
    Round(10, 2.2, 2, (70, 28, 2, 0), [(C, 16, 0, 1.6), (A, 5, 6, 4)]),
    Round(11, 2.8, 2, (60, 34, 6, 0), [(C, 18, 0, 1.6), (S, 5, 6, 5), (X, 4, 15, 4)]),
    Round(12, 3.4, 1, (50, 38, 12, 0), [(C, 12, 0, 2.5), (B, 1, 10, 1)]),
    Round(13, 4.2, 2, (42, 40, 17, 1), [(C, 22, 0, 1.6), (S, 8, 4, 4), (X, 6, 12, 4)]),
    Round(14, 5.1, 3, (36, 40, 20, 4), [(C, 24, 0, 1.5), (A, 9, 6, 3.5), (K, 4, 10, 8)]),
    Round(15, 6.1, 2, (30, 40, 24, 5), [(C, 26, 0, 1.5), (S, 12, 4, 3.5), (X, 9, 10, 3)]),
    Round(16, 7.4, 3, (25, 38, 28, 7), [(C, 26, 0, 1.6), (A, 12, 4, 3), (K, 7, 8, 6)]),
    Round(17, 9.0, 4, (20, 36, 31, 10), [(C, 28, 0, 1.5), (S, 12, 4, 3.5), (X, 10, 8, 3), (K, 4, 12, 8)]),
    Round(18, 11.5, 4, (16, 34, 32, 13), [(C, 20, 0, 2.4), (A, 8, 6, 5), (B, 4, 8, 11)])]
Policy = namedtuple('Policy', 'thinks rerolls links plans skill')
POLICIES = {'weak': Policy(False, 0, 1, False, 0.03), 'middling': Policy(True, 2, 2, False, 0.05), 'good': Policy(True, 5, 3, True, 0.06)}
DRAGON_HEALTH, SLOTS, STEP, PRINCESS = 100, 6, 0.2, Tower(1, 0, 0, 0, 8, 2, 6, 99, 0, 1, 0, 0)
CELLS = sorted(((x - 5.5, y - 3.5) for x in range(12) for y in range(8) if not (x in (5, 6) and y in (3, 4))),
               key=lambda c: (max(abs(c[0]) / 1.5, abs(c[1])), abs(c[0]) + abs(c[1])))


def Worth(t):
    """Damage a second, counted as in balance.md."""
    rate = t.clip / (t.clip / t.speed + t.load) if t.attack else 0
    return t.attack * rate * (1 + t.crit / 100) * (1 + 0.45 * (t.bullets - 1)) * (1 + 0.25 * t.pierce) * (1 + 0.08 * (t.range - 4))


def Gain(g):
    return (g.attack + g.speed + g.crit + 0.4 * g.range) / 100 + 0.45 * g.bullets + 0.2 * g.pierce + 0.15 * g.critDamage


class Unit:
    def __init__(self, name):
        self.name, self.record, self.isGene = name, RECORDS[name], name in GENES
        self.health, self.worth = self.record.health, 0 if self.isGene else Worth(self.record)


class Foe:
    """Walks straight at the dragon and stops at the first unit in reach."""
    def __init__(self, kind, angle, units, factor):
        self.record, self.isBoss, self.wait = ENEMIES[kind], kind == B, 0
        self.health, self.cx, self.cy, self.stops = math.ceil(self.record.health * factor), math.cos(angle), math.sin(angle), []
        self.far = 1 / math.hypot(self.cx / 14.2, self.cy / 9.2)
        for u in units:
            ahead, aside = u.x * self.cx + u.y * self.cy, abs(u.x * self.cy - u.y * self.cx)
            reach = self.record.reach + u.radius
            if aside < reach and ahead >= 0:
                self.stops.append((ahead + math.sqrt(reach ** 2 - aside ** 2), u))
        self.stops.sort(key=lambda s: s[0])

    def Update(self, units, attack, speed, dice):
        while self.stops[-1][1].health <= 0 and len(self.stops) > 1:
            self.stops.pop()
        if self.far > self.stops[-1][0]:
            self.far -= self.record.speed * speed * STEP
            return
        self.wait -= STEP
        if self.wait > 0:
            return
        hurt, self.wait = [self.stops[-1][1]], 1 / (self.record.rate or 1)
        if not self.record.rate:
            self.health, x, y = 0, self.cx * self.far, self.cy * self.far
            hurt = [u for u in units if math.hypot(u.x - x, u.y - y) < 1.2 + u.radius]
        for u in hurt:
            if u.name != 'T_SapphireWall' or dice.random() > 0.2:          # walls shrug off one hit in five
                u.health -= self.record.damage * attack


class Gun:
    def __init__(self, unit, record, genes=(), skill=1):
        add = lambda field: sum(getattr(g, field) for g in genes)
        self.unit, self.wait, self.clip, self.critical = unit, 0, record.clip, 2 + add('critDamage')
        self.record = record._replace(
            attack=int(record.attack * (skill + add('attack') / 100)), speed=min(4, record.speed * (1 + add('speed') / 100)),
            range=record.range * (1 + add('range') / 100), **{f: getattr(record, f) + add(f) for f in ('bullets', 'pierce', 'crit')})

    def Update(self, foes, dice):
        t, self.wait = self.record, max(self.wait - STEP, -STEP)
        if self.wait > 0 or self.unit.health <= 0:
            return
        near = ((math.hypot(f.cx * f.far - self.unit.x, f.cy * f.far - self.unit.y), i) for i, f in enumerate(foes) if f.health > 0)
        near = sorted(n for n in near if n[0] < t.range + 0.3)
        if not near:
            return
        self.clip -= 1
        self.wait += 1 / t.speed + (0 if self.clip else t.load)
        self.clip = self.clip or t.clip
        for bullet in range(t.bullets):
            aside = abs(bullet - (t.bullets - 1) // 2) * 0.14 * near[0][0]      # a fan opens by 8 degrees a bullet
            if dice.random() < 0.15 or aside > 0.55 and dice.random() > 0.05 * len(near):
                continue
            for passed in range(1 + t.pierce):
                if passed and dice.random() > min(0.7, 0.06 * (len(near) - 1)):
                    break
                foe = foes[dice.choice(near)[1] if passed or aside > 0.55 else near[0][1]]
                foe.health -= t.attack * (self.critical if dice.random() < t.crit / 100 else 1)
                if t == PRINCESS and not foe.isBoss and dice.random() < 0.05:    # her gun kills outright
                    foe.health = 0


class Run:
    def __init__(self, policy, seed):
        self.policy, self.dice, self.units, self.coins, self.skill, self.kills = POLICIES[policy], random.Random(seed), [], 0, 1, 0
        self.dragon = SimpleNamespace(name='T_1000', health=DRAGON_HEALTH, x=0, y=0, radius=1)

    def Offers(self, weights):
        """Six offers, one of them a gun; recipe results are sold from rank 4 up."""
        offers = {}
        for slot in range(SLOTS):
            pool = [n for n, r in RECORDS.items() if n not in offers and weights[r.rank - 1] and
                    (r.rank > 3 or n not in RECIPES.values()) and (slot or n in TOWERS and r.attack)]
            ranks = [RECORDS[n].rank for n in pool]
            name = self.dice.choices(pool, [weights[r - 1] / ranks.count(r) for r in ranks])[0]
            offers[name] = RECORDS[name].price // (2 if self.dice.random() < 0.1 else 1)
        return offers

    def Value(self, name):
        """The damage a second that a thinking player expects of an offer."""
        if name in GENES:
            guns, genes = sorted((u.worth for u in self.units), reverse=True), sum(u.isGene for u in self.units)
            return sum(guns[genes // 3 * self.policy.links:][:self.policy.links]) * Gain(GENES[name])
        if name == 'T_SapphireWall':
            return 20 if sum(u.name == name for u in self.units) < len(self.units) // 6 else 0
        partners = [Worth(TOWERS[r]) * 0.6 for pair, r in RECIPES.items() if name in pair and
                    any(u.name == pair[pair[0] == name] for u in self.units)]
        return max([Worth(TOWERS[name])] + partners * self.policy.plans)

    def Shop(self, wave, space):
        self.coins, rerolls = min(99, self.coins + wave.coins), self.policy.rerolls
        while True:
            offers = self.Offers(wave.weights)
            while True:
                room = space - sum(u.record.cells for u in self.units)
                fits = [n for n in offers if offers[n] <= self.coins and RECORDS[n].cells <= room]
                self.dice.shuffle(fits)
                if self.policy.thinks:
                    fits = sorted((n for n in fits if self.Value(n) >= 3 * offers[n]), key=lambda n: -self.Value(n) / (offers[n] + 0.5))
                if not fits:
                    break
                self.coins -= offers.pop(fits[0])
                self.units.append(Unit(fits[0]))
                self.Combine()
            if not rerolls or self.coins < 4:
                return
            self.coins, rerolls = self.coins - 1, rerolls - 1

    def Combine(self):
        for (a, b), result in RECIPES.items() if self.policy.thinks else ():
            pair = [u for u in self.units if u.name == a][:1] + [u for u in self.units if u.name == b][-1:]
            if len({*pair}) == 2:
                self.units = [u for u in self.units if u not in pair] + [Unit(result)]

    def Place(self, space, sides):
        """Weak players scatter; the others put sturdy units before the sides that the signs announce."""
        cells, units, links = CELLS[:space], self.units[:], self.policy.links
        self.dice.shuffle(units)
        if self.policy.thinks:
            cells = cells[:max(12, sum(u.record.cells for u in units))]
            cells.sort(key=lambda c: -max(c[0] * math.cos(a) + c[1] * math.sin(a) for a in sides))
            units.sort(key=lambda u: -u.health)
        for u in units:
            own = sorted(cells, key=lambda c: math.dist(c, cells[0]))[:u.record.cells]
            cells = [c for c in cells if c not in own]
            u.x, u.y, u.radius = *(sum(c[i] for c in own) / len(own) for i in (0, 1)), 0.5 * math.sqrt(len(own))
        guns = sorted((u for u in units if u.worth), key=lambda u: -u.worth)
        linked = {u: [] for u in guns}
        for i, gene in enumerate(u for u in units if u.isGene):
            for j in range(min(links, len(guns))):
                linked[guns[(i // 3 * links + j) % len(guns)]].append(gene.record)
        return [Gun(u, u.record, linked[u], self.skill) for u in guns]

    def Fight(self, wave, space, attack, speed):
        """Walks one wave in; false when the dragon dies."""
        turn, foes, clock = self.dice.uniform(0, math.tau), [], 0
        sides = [turn + math.tau * i / wave.sides for i in range(wave.sides)]
        princess = SimpleNamespace(x=1.5 * math.cos(turn), y=1.5 * math.sin(turn), health=1)
        guns, units = self.Place(space, sides) + [Gun(princess, PRINCESS)], self.units + [self.dragon]
        due = sorted(((first + gap * (i + 1), kind) for kind, count, first, gap in wave.points for i in range(count)), reverse=True)
        while (due or foes) and self.dragon.health > 0:
            clock += STEP
            while due and due[-1][0] <= clock:
                foes.append(Foe(due.pop()[1], self.dice.choice(sides) + self.dice.uniform(-0.26, 0.26), units, wave.health))
            for foe in foes:
                foe.Update(units, attack, speed, self.dice)
            for gun in guns:
                gun.Update(foes, self.dice)
            self.kills += sum(f.health <= 0 for f in foes)
            foes = [f for f in foes if f.health > 0]
        self.units = [u for u in self.units if u.health > 0]
        self.skill += self.policy.skill
        return self.dragon.health > 0


def Play(policy, seed):
    """Returns the round in which the run falls, and its kills."""
    run = Run(policy, seed)
    for number in range(99):
        k, wave, space = max(0, number - 11), ROUNDS[min(number, 11)], min(20 + 3 * number, len(CELLS))
        if k:       # endless rounds grow out of round 12, with its bosses in every sixth
            wave = wave._replace(health=wave.health * 1.75 ** k, points=[
                (kind, n, first, gap) if kind == B else (kind, n + 3 * k, first, gap * n / (n + 3 * k))
                for kind, n, first, gap in wave.points if kind != B or k % 6 == 0])
        run.Shop(wave, space)
        if not run.Fight(wave, space, 2 ** (k // 3), 1 + 0.05 * k):
            return number + 1, run.kills


if __name__ == '__main__':
    runs = int(sys.argv[1]) if len(sys.argv) > 1 else 200
    for policy in POLICIES:
        with Pool() as pool:
            fell, kills = zip(*pool.starmap(Play, [(policy, seed) for seed in range(runs)]))
        print(f'{policy:8} falls in round {statistics.median(fell):g} (median), wins {sum(f > 12 for f in fell) / runs:.0%}, '
              f'kills {statistics.mean(kills):.0f} a run;  fell in', '  '.join(f'{n}: {fell.count(n)}' for n in sorted(set(fell))))
